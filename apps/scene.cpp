// Loads a game scene and plays it without a window: start-up, then a walk of the cull point through it.
#include "city/core/CullComponents.h"
#include "city/core/SceneBootstrap.h"
#include "engine/base/Commands.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"
#include "engine/frame/FrameLoop.h"
#include "engine/render/Picture.h"
#include "engine/scene/Stage.h"

#include <chrono>

using namespace city;

namespace {

// The path of the cull point, which PlayScene moves along x from this start.
struct Walk {
    Vec3 From{0, 0, 0};
    float Speed = 10;  // metres a second, along x
};

// How many entities are in each state, by the tag that is on.
std::string CullingOf(EntityManager& entities) {
    // Takes the tag as an empty value, so that the call can deduce the type; a lambda's template
    // argument cannot simply be written in angle brackets at the call.
    const auto count = [&]<typename Tag>(std::type_identity<Tag>) {
        const Query<On<Tag>, Present<CullStateComponent>> found(entities);
        return found.Count();
    };
    return fmt::format("{:4} in view, {:4} close, {:4} culled", count(std::type_identity<InViewOfCameraTag>()),
                       count(std::type_identity<InPermittedRangeTag>()), count(std::type_identity<CulledEventTag>()));
}

// Colours the discs by the State field, whereas CullingOf counts by tags, so picture and printed
// figures come from different data.
void Draw(EntityManager& entities, const std::string& file) {
    DrawList list;
    Query<const LocalToWorld, On<CullStateComponent>, const CullStateComponent> cullable(entities);
    cullable.Each([&](const LocalToWorld& at, const CullStateComponent& state) {
        list.Disc(at.Position, 1,
                  Rgb(state.State == CullState::InViewOfCamera  ? 0xE8A33D
                      : state.State == CullState::CloseToCamera ? 0x3A7BD5
                                                                : 0xC9C5BA));
    });
    // A layer of its own, so that the cull point is not hidden among the discs.
    list.SetLayer(1);
    Query<const LocalToWorld, On<CullPointTag>> cullPoint(entities);
    cullPoint.Each([&](const LocalToWorld& at) {
        list.Disc(at.Position, 2, Rgb(0xC0392B));
        list.Text(at.Position + Vec3(0, 0, 5), "cull point", Rgb(0xC0392B));
    });
    Picture::Of(list).Save(file);
}

// Runs in two stages: frames until the bootstrap reports that it is done, then the walk with its
// timing. A scene that does not load or has no bootstrap ends with 1 before either.
int PlayScene(std::span<const std::string> arguments) {
    Options options(arguments);
    const int seconds = options.Number("--seconds", 20, 0, 100000);
    const std::string picture = options.Text("--picture", "");
    const std::string name = options.NextOr("Scenes/Street");
    options.ExpectNoMore();

    World::CreateDefault();
    Stage stage;
    FrameLoop loop(stage);
    if (!stage.LoadScene(name)) return 1;
    const auto* bootstrap = stage.FindFirst<CityBootstrapBase>();
    if (!bootstrap) {
        fmt::print("{} has no bootstrap: nothing will start\n", name);
        return 1;
    }

    // Below any real progress, so that the first value is printed too, even 0.
    float progress = -1;
    // The limit, in the stage's own time, keeps a start-up that never completes from holding the
    // program here.
    while (bootstrap->Progress() < 1 && stage.Time.Now().Elapsed < 60) {
        // Prints only when the value has changed; the assignment inside the argument remembers it
        // for the next comparison.
        if (bootstrap->Progress() != progress) fmt::print("start-up {:3.0f} %\n", 100 * (progress = bootstrap->Progress()));
        loop.Frame();
    }
    EntityManager& entities = World::Default().Entities();
    fmt::print("started after {:.2f} s with {} entities\n", stage.Time.Now().Elapsed, entities.Count());

    // Adds up the time of loop.Frame alone, without moving the cull point or printing.
    std::chrono::duration<double, std::milli> busy{};
    Query<LocalTransform, On<CullPointTag>> cullPoint(entities);
    const Walk walk;
    for (int frame = 0; frame < seconds * 60; ++frame) {
        // Worked out from the frame number instead of added up, so no rounding error gathers:
        // frame 120 puts it at 0 + 10 × 120 / 60 = 20 m. It is set before the frame that is to
        // react to it; y and z stay as they were.
        cullPoint.Each([&](LocalTransform& at) { at.Position.x = walk.From.x + walk.Speed * static_cast<float>(frame) / 60; });
        const auto start = std::chrono::steady_clock::now();
        loop.Frame();
        busy += std::chrono::steady_clock::now() - start;
        // Every two seconds of the walk: the first line comes at frame 119, as 120 frames are then
        // done.
        if (frame % 120 == 119) fmt::print("{:3} s  {}\n", (frame + 1) / 60, CullingOf(entities));
    }
    // With --seconds 0 only the start-up is played, and there is no frame to divide by.
    if (seconds) fmt::print("{:.3f} ms a frame\n", busy.count() / (seconds * 60));
    // Sums up the state of the entities in one number, by which two runs can be compared.
    fmt::print("hash {:016x}\n", WorldHash::Of(entities).Total);
    if (!picture.empty()) Draw(entities, picture);
    // Only after the hash and the picture, since entities refers into this world.
    World::DisposeDefault();
    return 0;
}
COMMAND("scene", "[NAME] [--seconds N] [--picture FILE]", "Loads a game scene from content/ and plays it without a window",
        PlayScene);

}  // namespace
