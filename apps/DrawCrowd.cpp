// ./run draw-crowd: pictures for whoever adds to the crowd.
#include "city/crowd/CrowdSquare.h"
#include "engine/base/Commands.h"
#include "engine/render/MeshRenderer.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

namespace city {

namespace {

void Pave(CrowdSquare& square) {
    auto& ground = square.Stage().Create("Ground").Add<MeshRenderer>();
    ground.mesh = "Box";
    ground.tint = Rgb(0x85827B);
    // Half the height of the scaled box below zero: if the mesh is a cube of size 1, its top lies
    // at height 0, where the people are placed.
    ground.Owner().SetPosition({0, -0.5f, 0});
    ground.Owner().SetLocalScale({1500, 1, 1500});
}

// The two points must differ, since the direction between them gives the rotation.
void Aim(SceneCamera& camera, const Vec3& from, const Vec3& to, float fieldOfView) {
    camera.Owner().SetPositionAndRotation(from, LookRotation(to - from));
    camera.fieldOfView = fieldOfView;
}

// Most walk; some run, stand or talk.
void PutCrowd(CrowdSquare& square, int count, int inARow, float spacing) {
    const std::vector<Entity> people = square.AddGrid(count, inARow, spacing);
    for (size_t i = 0; i < people.size(); ++i) {
        // Even numbers stand and odd ones run: 0 and 22 stand, 11 and 33 run.
        if (i % 11 == 0) square.SetMovement(people[i], i % 2 ? MovementState::Running : MovementState::Idle);
        // Here 4 gets Talking2 and 17 gets Talking1. Both rules meet at 121, which is set to run
        // and then to talk.
        if (i % 13 == 4) square.SetCustomState(people[i], i % 2 ? AnimationState::Talking1 : AnimationState::Talking2);
    }
}

// Each twice: on the left as a crowd skin, on the right as a classic rig.
void PutTwins(CrowdSquare& square) {
    constexpr AnimationState States[] = {AnimationState::Walking, AnimationState::Running, AnimationState::Talking1,
                                         AnimationState::StandToSit};
    std::vector<Entity> rigs;
    // Two neighbours share i / 2, and with it the state and the first argument of Add. They are
    // 0.8 apart, and i / 2 widens the gap between pairs to 1.6: the first pair is at -4 and -3.2,
    // the next at -1.6 and -0.8, and the last ends at 4.
    for (int i = 0; i < 8; ++i) {
        const AnimationState state = States[i / 2];
        const Entity person =
            square.Add(i / 2 * 5, Right * (static_cast<float>(i + i / 2) - 5) * 0.8f,
                       state == AnimationState::Running ? MovementState::Running : MovementState::Walking, /*heading=*/140);
        // Walking and running follow from the movement state. The comparison needs the other
        // states in the list to come after Running in the enum.
        if (state > AnimationState::Running) square.SetCustomState(person, state);
        if (i % 2) rigs.push_back(person);
    }
    square.Run(2);
    // Both twins have lived two seconds alike by now. Switching the tag off for the odd ones lets
    // them have a classic rig, which the rig type chosen in DrawCrowd for this view allows on
    // request.
    for (const Entity person : rigs) square.Entities().Switch<PreventHybridSkinTagTag>(person, false);
}

int DrawCrowd(std::span<const std::string> arguments) {
    Options options(arguments);
    const std::string view = options.Text("--view", "square"), file = options.Text("--picture", "crowd.png");
    const auto seconds = static_cast<float>(options.Number("--seconds", 5, 1, 3600));
    options.ExpectNoMore();
    if (view != "square" && view != "twins" && view != "above")
        throw UsageError(fmt::format("--view takes square, twins or above, not \"{}\"", view));

    const Window window = Window::Hidden();
    Renderer renderer(DrawingQuality{.ShadowPixels = 4096});
    CrowdSquare square({.RigType = view == "twins" ? NpcRigType::HybridOnRequestAndGPU : NpcRigType::PureGPU});
    Pave(square);
    if (view == "square") {
        PutCrowd(square, 200, 14, 1.7f);
        Aim(square.Camera(), {0.6f, 1.7f, -5.5f}, {0, 0.9f, 4}, 42);
    } else if (view == "twins") {
        PutTwins(square);
        Aim(square.Camera(), {0, 2.6f, -17}, {0, 0.9f, 0}, 17.5f);
    } else {
        PutCrowd(square, 20000, 160, 1.1f);
        Aim(square.Camera(), {0, 30, -22}, {0, 0, 32}, 55);
    }
    // Comes on top of the two seconds in PutTwins, so that twins are drawn after 7 s by default.
    square.Run(seconds);
    renderer.Draw(square.Stage(), {1600, 900});
    return renderer.Read().Save(file) ? 0 : 1;
}

}  // namespace

COMMAND("draw-crowd", "[--picture FILE] [--view square|twins|above] [--seconds N]",
        "Draws 200 pedestrians at eye level, crowd skins beside their classic rigs, or 20,000 from above", DrawCrowd);

}  // namespace city
