/*
 * Looks for a usable object in each frame and starts the ability when a key is pressed while one
 * is found. OnFrame keeps the result of Detect in detected_, on which CanStart in turn depends.
 * What counts as usable is left to IsValid in the derived class.
 */
#include "game/character/DetectObjectAbility.h"

#include "engine/input/Input.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"
#include "game/rig/Aim.h"
#include "game/screens/Attention.h"

namespace game {

COMPONENT(DetectObjectAbility) {
    using T = DetectObjectAbility;
    field.Base<CharacterAbility>();
    field("reach", &T::reach).Range(0, 100).Unit("m").Help("From the character's chest");
    field("radius", &T::radius).Range(0, 10).Unit("m").Help("By which the player's view may miss the object");
    field("layers", Named<Layers::Names>(&T::layers)).Help("What it looks at");
    field("key", &T::key);
    field("message", &T::message).Help("What the key does, as the screen says it");
}

static constexpr Key AlsoUses = Key::E;  // as in the other scenes

bool DetectObjectAbility::IsKeyHeld() const {
    return Attention::IsFree() && (Input::Current().IsHeld(key) || Input::Current().IsHeld(AlsoUses));
}

void DetectObjectAbility::OnFrame() {
    CharacterLocomotion& character = Character();
    // While the ability runs there is no new search, so detected_ keeps the object it was started
    // with even if the player looks away.
    if (IsActive()) return;
    // For a character that isn't local or can't act the result is cleared, not left from an
    // earlier frame.
    detected_ = character.IsLocal() && character.CanAct() ? Detect() : nullptr;
    const bool isPressed = Attention::WasPressedInPlay(key) || Attention::WasPressedInPlay(AlsoUses);
    if (detected_ && isPressed) character.StartAbility(*this);
}

SceneObject* DetectObjectAbility::Detect() const {
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    const Vec3 view = camera ? camera->Owner().Forward() : Owner().Forward();
    const QueryFilter filter{.Layers = layers, .WorldOf = &Owner()};
    // The sweep starts at the chest but goes where the camera looks. An invalid object doesn't end
    // the search: the next hits are tried as well.
    for (const Hit& hit : CastSphereAll(Aim::ChestOf(Owner()), radius, view, reach, filter)) {
        // The sphere starts inside the character, so its own colliders can be among the hits. They
        // are sorted out before IsValid is asked.
        const bool isOwn = hit.Object == &Owner() || hit.Object->IsBelow(Owner());
        if (!isOwn && IsValid(*hit.Object)) return hit.Object;
    }
    return nullptr;
}

}  // namespace game
