/*
 * Pictures of one person are drawn before and after the crowd's mesh gives way to a rig, and the
 * pixels that changed are counted. A hidden window provides the renderer, and a picture of the
 * empty square tells how many pixels the person covers, which gives the scale for the tolerance.
 */
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"
#include "tests/city/crowd/Shown.h"

namespace city {
namespace {

// A pixel counts once its three channels together differ by more than 0.15, which lets slight
// shading pass.
int PixelsThatDiffer(const Picture& one, const Picture& other, Int2 size) {
    int count = 0;
    for (int y = 0; y < size.y; ++y) {
        for (int x = 0; x < size.x; ++x) {
            const Color a = one.At(x, y), b = other.At(x, y);
            count += std::abs(a.R - b.R) + std::abs(a.G - b.G) + std::abs(a.B - b.B) > 0.15f;
        }
    }
    return count;
}

// Two pictures of the same moment, since the frame between them takes no time.
TEST(CrowdPictures, TheChangeFromCrowdSkinToRigCannotBeSeen) {
    constexpr Int2 Size{160, 160};
    const Window window = Window::Hidden();
    Renderer renderer({.Samples = 1, .ShadowPixels = 0});
    CrowdSquare square(RigOnRequest, FewPeople);
    square.Camera().aspect = 1;
    square.Camera().Owner().SetPosition({0, 0.9f, -2.2f});
    const auto picture = [&] {
        renderer.Draw(square.Stage(), Size);
        return renderer.Read();
    };
    const Picture empty = picture();
    for (const AnimationState state : {AnimationState::Default, AnimationState::StandToSit}) {
        const Entity person = square.Add(1, Zero, MovementState::Walking, /*heading=*/120);
        square.SetCustomState(person, state);
        square.Run(0.66f);
        const Picture crowdSkin = picture();
        square.Entities().Switch<PreventHybridSkinTagTag>(person, false);
        square.Frame(0);
        ASSERT_TRUE(RigOf(square, person));
        // Up to a twenty-fifth, 4 percent, of the person's pixels may change.
        EXPECT_LT(PixelsThatDiffer(crowdSkin, picture(), Size), PixelsThatDiffer(crowdSkin, empty, Size) / 25);
        // The square must be empty again, because the next state is measured against the same
        // empty picture.
        RigOf(square, person)->Owner().Get<PedestrianEntityRef>()->DestroyEntity();
    }
}

}  // namespace
}  // namespace city
