/*
 * Drives a city from scene loading to its running frames. The constructor opens the stage and lets
 * the plan be edited before the city is built, Start() plays until the bootstrap is done, and
 * Run() adds frames. The cull point is kept here as well as in the world, so that it can be set
 * before the start.
 */
#include "city/run/CityRun.h"

#include "city/core/CullConfig.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

namespace city {

CityRun::DefaultWorld::DefaultWorld() { World::CreateDefault(); }
CityRun::DefaultWorld::~DefaultWorld() { World::DisposeDefault(); }

// Only the CityValues part of the plan is assigned, so its `settings` and `culling` stay those of
// the scene.
CityRun::CityRun(const CityValues& values) : CityRun(DefaultScene, [&](CityValues& plan) { plan = values; }) {}

CityRun::CityRun(std::string_view scene, const std::function<void(CityPlan&)>& edit)
    : stage_(StageMode::Editing), loop_(stage_) {
    // LoadScene() calls this. It must be removed before the constructor returns, since it refers
    // to `edit`.
    const int listener = stage_.OnSceneBuilding.Add([&](Scene& loaded) {
        builder_ = CityBuilder::Of(loaded);
        if (builder_ && builder_->plan && edit) edit(*builder_->plan);
    });
    const bool isLoaded = stage_.LoadScene(scene);
    stage_.OnSceneBuilding.Remove(listener);
    if (!isLoaded) throw std::runtime_error(fmt::format("There is no scene \"{}\"", scene));
    if (builder_ && !builder_->IsBuilt()) throw std::runtime_error(fmt::format("The city of \"{}\" could not be built", scene));
    if (const auto* point = stage_.FindFirst<CullPointEntityAuthoring>()) cullPoint_ = point->Owner().Position();
}

bool CityRun::Start() {
    constexpr double Longest = 60;
    if (const auto* point = stage_.FindFirst<CullPointEntityAuthoring>()) point->Owner().SetPosition(cullPoint_);
    const Ref<CityBootstrapBase> bootstrap = stage_.FindFirst<CityBootstrapBase>();
    // Without a bootstrap that starts by itself there is nothing to wait for, and Start() succeeds
    // at once.
    const auto isStarting = [&] { return bootstrap && bootstrap->autoBootstrap && bootstrap->Progress() < 1; };
    stage_.Play();
    while (isStarting() && stage_.Time.Now().Elapsed < Longest) Frame();
    if (!isStarting()) return true;
    Log::Error("CityRun. The start-up is still at {:.0f} % after {} s", 100 * bootstrap->Progress(), Longest);
    return false;
}

void CityRun::Run(double seconds, float frame) {
    // Half a frame less, or rounding could add a frame: 1 s in steps of 0.25 s ends at 0.875,
    // after four frames.
    const double end = stage_.Time.Now().UnscaledElapsed + seconds - 0.5 * static_cast<double>(frame);
    while (stage_.Time.Now().UnscaledElapsed < end) Frame(frame);
}

EntityManager& CityRun::Entities() const { return World::Default().Entities(); }

void CityRun::SetCullPoint(const Vec3& position) {
    cullPoint_ = position;
    Query<LocalTransform, On<CullPointTag>> cullPoint(Entities());
    cullPoint.Each([&](LocalTransform& at) { at.Position = position; });
}

}  // namespace city
