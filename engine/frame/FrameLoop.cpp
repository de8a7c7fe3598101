#include "engine/frame/FrameLoop.h"

#include "engine/baking/Baking.h"
#include "engine/baking/OnlyOne.h"
#include "engine/entities/World.h"
#include "engine/render/DebugDraw.h"

namespace engine {

namespace {

// A world's time begins with the world and runs at the stage's pace. So a run does not depend on what the stage played before.
FrameTime NextTime(const FrameTime& world, const FrameTime& stage) {
    return {.Frame = world.Frame + 1,
            .Elapsed = world.Elapsed + stage.Delta,
            .Delta = stage.Delta,
            .UnscaledElapsed = world.UnscaledElapsed + stage.UnscaledDelta,
            .UnscaledDelta = stage.UnscaledDelta};
}

}  // namespace

FrameLoop::FrameLoop(Stage& stage) : stage_(stage) {
    built_ = stage.OnSceneBuilt.Add([this](Scene& scene) {
        if (stage_.IsPlaying()) BakeInto(scene);
    });
    unloading_ = stage.OnSceneUnloading.Add([this](Scene& scene) {
        const auto found = loaded_.find(&scene);
        if (found == loaded_.end()) return;
        World* world = World::FindDefault();
        if (world && world->Number() == found->second.World) UnloadBaked(world->Entities(), found->second.Scene);
        loaded_.erase(found);
    });
}

FrameLoop::~FrameLoop() {
    stage_.OnSceneBuilt.Remove(built_);
    stage_.OnSceneUnloading.Remove(unloading_);
}

void FrameLoop::BakeInto(Scene& scene) {
    RemoveDoubles(scene);
    World* world = World::FindDefault();
    if (!world) return;
    const auto baked = Bake(scene.Roots(), BakingFor::Game);
    loaded_[&scene] = {world->Number(), LoadBaked(world->Entities(), baked)};
}

void FrameLoop::Frame(float realSeconds) {
    // Asked for anew each time: the world may be disposed of and made again while scene objects live on.
    const auto inWorld = [](auto&& work) {
        if (World* world = World::FindDefault()) work(*world);
    };
    stage_.BeginFrame(realSeconds);
    DebugDraw::Advance(stage_.Time.Now().Delta);
    inWorld([&](World& world) {
        world.BeginFrame(NextTime(world.Time(), stage_.Time.Now()), stage_.Time.FixedStep);
        world.UpdateInitialization();
    });
    stage_.RunSteps();
    stage_.RunFrame();
    inWorld([](World& world) { world.UpdateSimulation(); });
    stage_.RunLateFrame();
    inWorld([](World& world) { world.UpdatePresentation(); });
    stage_.RunDrawing();
    stage_.EndFrame();
}

}  // namespace engine
