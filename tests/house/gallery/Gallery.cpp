/*
 * Builds the gallery's four screens and switches between them by key. Sign-in shows first, as the
 * inventory and the blocks are hidden right after they are made, and the name given there is
 * passed on to the play screen. OnFrame opens pages, while BetweenFrames puts down and lifts the
 * simulated fingers.
 */
#include "tests/house/gallery/Gallery.h"

#include "engine/input/Input.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace gallery {

// The tint is read from the current theme once, so a later change of theme does not reach the
// model.
SceneObject& CarModel(const std::string& mesh, ui::Tone paint) {
    MeshRenderer& car = Stage::Current().CreateTemplate(mesh).Add<MeshRenderer>();
    car.mesh = mesh;
    car.tint = ui::Theme::Current().Of(paint);
    return car.Owner();
}

COMPONENT(Gallery) {}

void Gallery::OnCreate() {
    signIn_ = GetStage().Create("Sign-in", &Owner()).Add<SignInScreen>();
    play_ = GetStage().Create("Play", &Owner()).Add<PlayScreen>();
    inventory_ = GetStage().Create("Inventory", &Owner()).Add<InventoryScreen>();
    blocks_ = GetStage().Create("Blocks", &Owner()).Add<BlocksScreen>();
    inventory_->page->Hide();
    blocks_->page->Hide();
    signIn_->SignedIn.Add(this, [this](const std::string& name) { play_->Greet(name); });
}

void Gallery::BetweenFrames() const {
    if (Input::Current().WasPressed(Key::P)) blocks_->PutFingersDown();
    if (Input::Current().WasPressed(Key::L)) Input::Current().ReleaseAll();
}

void Gallery::OnFrame() {
    const Input& input = Input::Current();
    if (input.WasPressed(Key::O)) signIn_->page->Show();
    if (input.WasPressed(Key::I)) inventory_->page->Show();
    if (input.WasPressed(Key::B)) blocks_->page->Show();
    if (std::ranges::any_of(input.Fingers(), &Finger::Began)) blocks_->typedInto->Focus();
    // Runs after the keys are handled, so play gives way in the same frame in which a page opens.
    play_->Owner().SetActive(!signIn_->page->IsShown() && !inventory_->page->IsShown() && !blocks_->page->IsShown());
}

}  // namespace gallery
