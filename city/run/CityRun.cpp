#include "city/run/CityRun.h"

#include "city/core/CitySettingsInitializer.h"
#include "city/core/CullConfig.h"
#include "city/core/FeatureInitializers.h"
#include "city/core/RuntimeConfigManager.h"
#include "city/road/RoadParent.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/frame/SceneCamera.h"

namespace city {

namespace {

std::vector<const CityPart*>& Parts() {
    static std::vector<const CityPart*> parts;
    return parts;
}

// A missing asset is an error in the log, and the city goes on.
template <typename T>
T& LoadOrDefault(std::string_view path) {
    T* asset = Assets::Load<T>(path);
    return asset ? *asset : Assets::Create<T>(std::string(path));
}

void Override(CullDistances& culling, const CityPlan& plan) {
    culling.cullMethod = plan.CullMethod.value_or(culling.cullMethod);
    if (plan.VisibleDistance) {
        culling.visibleDistance = *plan.VisibleDistance;
        culling.ValidateVisibleDistance();
    }
    culling.maxDistance = plan.LivingDistance.value_or(culling.maxDistance);
    culling.ValidateMaxDistance();
}

}  // namespace

CityPart::CityPart(std::string_view name, int order, void (*add)(CityRun&, const CityPlan&))
    : Name(name), Order(order), Add(add) {
    // Sorted by name, too: the order in which files are linked must not matter.
    const auto before = [](const CityPart* a, const CityPart* b) {
        return std::tie(a->Order, a->Name) < std::tie(b->Order, b->Name);
    };
    Parts().insert(std::upper_bound(Parts().begin(), Parts().end(), this, before), this);
}

CityRun::CityRun(const CityPlan& plan) : stage_(StageMode::Editing), loop_(stage_) {
    World::CreateDefault();
    SharedRandom() = RandomGenerator::FromIndex(static_cast<uint32_t>(plan.Seed));

    root_ = stage_.Create("City");
    bootstrap_ = stage_.Create("Bootstrap", root_.Get()).Add<SimulationBootstrap>();
    bootstrap_->autoBootstrap = true;
    initializers_ = stage_.Create("Settings", root_.Get());
    subScene_ = stage_.Create("EntitySubScene", root_.Get());
    subScene_->Add<engine::SubScene>();

    settings_ = LoadOrDefault<GeneralSettingDataSimulation>("City/GeneralSettings");
    culling_ = LoadOrDefault<CullConfig>("City/CullConfig");
    Override(*culling_, plan);

    AddInitializer<CitySettingsSimulationInitializer>().settings = settings_;
    AddInitializer<RuntimeConfigManager>();
    AddConfig<CullConfigAuthoring>().cullConfig = culling_;
    AddInitializer<CitySimulationInitializer>();
    AddInitializer<CoreSimulationSystemsInitializer>();

    stage_.Create("Cull point", root_.Get()).Add<CullPointEntityAuthoring>();
    SceneObject& camera = stage_.Create("Camera", root_.Get());
    camera.SetTag("MainCamera");
    camera_ = camera.Add<SceneCamera>();

    LayRoads(plan);
    for (const CityPart* part : Parts()) part->Add(*this, plan);
}

CityRun::~CityRun() { World::DisposeDefault(); }

void CityRun::LayRoads(const CityPlan& plan) {
    if (plan.Scene.empty()) {
        BuildCityRoads(stage_, plan.Roads).Owner().SetParent(subScene_.Get());
        return;
    }
    const Scene* designed = stage_.LoadScene(plan.Scene);
    if (!designed) throw std::runtime_error(fmt::format("There is no scene \"{}\"", plan.Scene));
    const std::vector<SceneObject*> roots(designed->Roots().begin(), designed->Roots().end());
    for (SceneObject* object : roots) object->SetParent(subScene_.Get());
}

void CityRun::AddUpdater(RuntimeConfigAwaiterBase& config) {
    initializers_->Get<RuntimeConfigManager>()->runtimeConfigUpdaters.push_back(config);
}

bool CityRun::Start() {
    constexpr double Longest = 60;
    root_->FindChild("Cull point")->SetPosition(cullPoint_);
    stage_.Play();
    while (bootstrap_->Progress() < 1 && stage_.Time.Now().Elapsed < Longest) Frame();
    if (bootstrap_->Progress() >= 1) return true;
    Log::Error("CityRun. The start-up is still at {:.0f} % after {} s", 100 * bootstrap_->Progress(), Longest);
    return false;
}

void CityRun::Run(double seconds, float frame) {
    const double end = stage_.Time.Now().Elapsed + seconds - 0.5 * static_cast<double>(frame);
    while (stage_.Time.Now().Elapsed < end) Frame(frame);
}

EntityManager& CityRun::Entities() const { return World::Default().Entities(); }

void CityRun::SetCullPoint(const Vec3& position) {
    cullPoint_ = position;
    Query<LocalTransform, On<CullPointTag>> cullPoint(Entities());
    cullPoint.Each([&](LocalTransform& at) { at.Position = position; });
}

Vec3 CityRun::CullPoint() const { return cullPoint_; }

}  // namespace city
