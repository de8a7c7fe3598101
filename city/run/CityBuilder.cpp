/*
 * Builds a scene's city from its plan, in one run that BuildScene drives. Each step looks for what
 * the scene already has, adds what is lacking and keeps it in a member that later steps read, so
 * the steps can't be swapped freely. Parts enter themselves in one sorted list as the program
 * starts, and BuildScene goes through it twice: before the roads are connected, and after the
 * layout is there. Initializers and configurations end up in the lists of the bootstrap and the
 * RuntimeConfigManager.
 */
#include "city/run/CityBuilder.h"

#include "city/core/CitySettingsInitializer.h"
#include "city/core/CopyTransform.h"
#include "city/core/CullConfig.h"
#include "city/core/FeatureInitializers.h"
#include "city/core/RuntimeConfigManager.h"
#include "city/core/SimulationBootstrap.h"
#include "city/ground/CityBlock.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/Roundabouts.h"
#include "city/road/TrafficNode.h"
#include "city/run/Hills.h"
#include "city/run/HybridWorld.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/frame/FrameLoop.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"

namespace city {

COMPONENT(CityBuilder) { field("plan", &CityBuilder::plan); }

namespace {

std::vector<const CityPart*>& Parts() {
    // A static inside the function is made on first use. Parts register while the statics of other
    // files are being set up, when one at file level might not exist yet.
    static std::vector<const CityPart*> parts;
    return parts;
}

// Assets are shared with later loads, so what the plan and the parts change goes into a copy.
CullConfig& Overridden(const CullConfig& shared, const CityValues& plan) {
    CullConfig& culling = Assets::Create<CullConfig>(shared.Name());
    // Assigning through the base copies just the fields of CullDistances; hasCull needs its own
    // line.
    static_cast<CullDistances&>(culling) = shared;
    culling.hasCull = shared.hasCull;
    if (plan.CullMethod.IsOn) culling.cullMethod = plan.CullMethod.Value;
    if (plan.VisibleDistance.IsOn) {
        culling.visibleDistance = plan.VisibleDistance.Value;
        culling.ValidateVisibleDistance();
    }
    if (plan.LivingDistance.IsOn) culling.maxDistance = plan.LivingDistance.Value;
    // Checked last, once the plan's visible and living distances are both in place, and also when
    // the plan overrides neither.
    culling.ValidateMaxDistance();
    return culling;
}

}  // namespace

CityPart::CityPart(std::string_view name, int order, bool changesRoads, void (*add)(CityBuilder&, const CityPlan&))
    : Name(name), Order(order), ChangesRoads(changesRoads), Add(add) {
    // Sorted by name, too: the order in which files are linked must not matter.
    const auto before = [](const CityPart* a, const CityPart* b) {
        return std::tie(a->Order, a->Name) < std::tie(b->Order, b->Name);
    };
    // Each part is inserted at its sorted place, so the list needs no later sort: with order 20
    // for both, "Birds" comes before "Traffic". The list keeps the pointer, so a CityPart must be
    // static, as the macros make it.
    Parts().insert(std::upper_bound(Parts().begin(), Parts().end(), this, before), this);
}

CityBuilder* CityBuilder::Of(const Scene& scene) {
    // Disabled builders are passed over, so a scene may hold a second one that is switched off.
    const std::vector<CityBuilder*> builders = FindAllIn<CityBuilder>(scene);
    const auto first = std::ranges::find_if(builders, &CityBuilder::Enabled);
    return first == builders.end() ? nullptr : *first;
}

// These four can be used once BuildScene has reached their step: the bootstrap is found first,
// AddCore brings settings and culling, and LayRoads the roads.
RoadParent& CityBuilder::Roads() const { return *roads_; }
CityBootstrapBase& CityBuilder::Bootstrap() const { return *bootstrap_; }
GeneralSettingDataSimulation& CityBuilder::Settings() const { return *settings_; }
CullConfig& CityBuilder::Culling() const { return *culling_; }

bool CityBuilder::HasCullPoint() const { return Find<CullPointEntityAuthoring>() || Find<CullPointRuntimeAuthoring>(); }

void CityBuilder::BuildScene() {
    if (Of(*Owner().GetScene()) != this) throw std::runtime_error("a scene is one city. Remove this second CityBuilder");
    if (Owner().GetInParents<engine::SubScene>())
        throw std::runtime_error("move it out of the SubScene, which goes once it is baked");
    if (!plan) throw std::runtime_error("it names no plan. Give it one, like @City/Plan.asset");
    // Corrects the plan itself, before the seed or any step reads a number from it.
    plan->ClampToRanges();
    // Seeded before any part runs, so that the same plan starts from the same random sequence.
    SharedRandom() = RandomGenerator::FromIndex(static_cast<uint32_t>(plan->Seed));

    // The initializers that the scene's own bootstrap lists, and that no part asks for, run after those of the parts.
    bootstrap_ = Find<CityBootstrapBase>();
    if (!bootstrap_) bootstrap_ = Stage().Create("Bootstrap", &Root()).Add<SimulationBootstrap>();
    // Takes the scene's list away and leaves an empty one, which the core and the parts fill
    // first. The old entries are added again at the end, except for empty references.
    const std::vector<Ref<InitializerBase>> listed = std::exchange(bootstrap_->initializers, {});

    AddCore();
    LayRoads();
    RunParts(/*changeRoads=*/true);
    ConnectRoads();
    AddLayout();
    // Furnishing needs the connected roads and the layout, and has to end before the paths are
    // baked. The flag is up for just this pass, so a CITY_ROADS_PART that asks for a spot gets an
    // exception.
    canFurnish_ = true;
    RunParts(/*changeRoads=*/false);
    canFurnish_ = false;
    furnisher_.reset();
    BakeRoads();

    // Called for its effect: it adds a camera if the scene has none and no part has asked for one.
    Camera();
    if (!HasCullPoint()) Stage().Create("Cull point", &Root()).Add<CullPointEntityAuthoring>();
    for (const Ref<InitializerBase>& initializer : listed) {
        if (initializer) List(*initializer);
    }
    bootstrap_->autoBootstrap = true;
    isBuilt_ = true;
}

// Below ten frames a second the city slows down. In longer frames bodies would fall behind, and drivers see too late what lies
// ahead of them.
void CityBuilder::OnEnable() {
    constexpr float LongestFrame = 0.1f;
    GetStage().Time.LongestFrame = LongestFrame;
}

void CityBuilder::OnDisable() {
    const std::vector<CityBuilder*> builders = GetStage().FindAll<CityBuilder>();
    const auto isOther = [&](const CityBuilder* other) { return other != this && other->IsActiveAndEnabled(); };
    // The limit belongs to the whole stage, so it goes back to the clock's default only when no
    // other active builder still relies on it.
    if (std::ranges::none_of(builders, isOther)) GetStage().Time.LongestFrame = Clock().LongestFrame;
}

void CityBuilder::AddCore() {
    // AddInitializer and AddConfig put their components on this object, so it has to come first.
    // Likewise configs_ must be set before AddCulling, whose AddConfig enters the record there.
    settingsObject_ = Stage().Create("Settings", &Root());
    const engine::SubScene* own = Find<engine::SubScene>();
    subScene_ = (own ? *own : Stage().Create("EntitySubScene", &Root()).Add<engine::SubScene>()).Owner();

    AddSettings();
    configs_ = AddInitializer<RuntimeConfigManager>();
    AddCulling();
    AddInitializer<CitySimulationInitializer>();
    AddInitializer<CoreSimulationSystemsInitializer>();
}

void CityBuilder::AddSettings() {
    auto* initializer = Find<CitySettingsInitializerRoot>();
    if (!initializer) initializer = &settingsObject_->Add<CitySettingsSimulationInitializer>();
    // Settings that the scene's initializer names win; the plan's are used when it names none.
    if (!initializer->GetSettings<SettingsAsset>()) initializer->SetSettings(plan->settings.Get());
    settings_ = initializer->GetSettings<GeneralSettingDataSimulation>();
    if (!settings_) {
        throw std::runtime_error(fmt::format("neither the plan {} nor the scene's {} names settings that fit", plan->Name(),
                                             initializer->Type().Name));
    }
    if (Find<HybridWorld>()) {
        settings_ = HybridWorld::SettingsFrom(*settings_);
        // The initializer gets the changed settings too, so that it and Settings() speak of the
        // same ones.
        initializer->SetSettings(settings_.Get());
    }
    List(*initializer);
}

void CityBuilder::AddCulling() {
    // A reference to the component's own field: the last line of this method sets it and culling_
    // to the same copy. The sources are tried in order: the component, the plan, the asset at the
    // path, and at last a new record.
    Ref<CullConfig>& config = AddConfig<CullConfigAuthoring>().cullConfig;
    if (!config) config = plan->culling;
    if (!config) config = Assets::Load<CullConfig>("City/CullConfig");
    culling_ = config = Overridden(config ? *config : Assets::Create<CullConfig>("Culling"), *plan);
}

// Streets that a designer drew in this scene would lie across those of the plan's file.
void CityBuilder::LeaveOutOwnStreets() {
    for (RoadParent* roads : FindAllIn<RoadParent>(*Owner().GetScene())) {
        const std::vector<RoadSegment*> segments = roads->Owner().GetAllInChildren<RoadSegment>();
        if (segments.empty()) continue;
        Log::Warning("{}: these streets are left out, since those of {} take their place.", PathInScene(*roads),
                     plan->RoadsFile);
        for (RoadSegment* segment : segments) DestroyNow(&segment->Owner());
    }
}

void CityBuilder::LayRoads() {
    if (!plan->HasGrid()) {
        // Has to come before the loading, which brings the file's streets below an object of this
        // scene, where they could be removed as well.
        LeaveOutOwnStreets();
        if (!Stage().LoadBelow(plan->RoadsFile, *subScene_))
            throw std::runtime_error(fmt::format("there is no scene \"{}\"", plan->RoadsFile));
        if (!Find<TrafficNode>()) throw std::runtime_error(fmt::format("the scene \"{}\" holds no roads", plan->RoadsFile));
    }
    roads_ = Find<RoadParent>();
    if (!roads_) {
        // A RoadParent that the scene has already takes the place of the grid, and the flag then
        // stays false. A file without one gets an empty parent, for ConnectRoads to fill.
        hasLaidGrid_ = plan->HasGrid();
        roads_ = hasLaidGrid_ ? LayCityRoads(Stage(), plan->Roads) : Stage().Create("Roads").Add<RoadParent>();
        roads_->Owner().SetParent(subScene_.Get());
    }
}

// Segments that lie below no RoadParent join the city's. Links that a file or a part brought stay as they are.
void CityBuilder::ConnectRoads() {
    const Scene& scene = *Owner().GetScene();
    // Loose segments are moved first, so that the loop over the parents connects them too.
    for (const RoadSegment* segment : FindAllIn<RoadSegment>(scene)) {
        if (!segment->Owner().GetInParents<RoadParent>()) segment->Owner().SetParent(&roads_->Owner());
    }
    for (RoadParent* roads : FindAllIn<RoadParent>(scene)) {
        roads->AddCrossroads();
        roads->ConnectSegments();
        for (PedestrianNode* node : roads->Owner().GetAllInChildren<PedestrianNode>()) {
            if (node->autoConnectedPedestrianNodes.empty()) node->ConnectButton();
        }
        if (!hasLaidGrid_) roads->WarnOfThingsOnLanes();  // before the city adds its own
    }
}

void CityBuilder::AddLayout() {
    const std::span<SceneObject* const> roots = Owner().GetScene()->Roots();
    std::optional<CityLayout> layout = CityLayout::Of(roots);
    if (!layout) layout = LayOnHills(roots);
    sights_ = layout ? layout->Sights : CitySights::Of(roots);
    if (!layout) return;
    // The sights were copied above, before the layout is moved away here.
    layout_ = MakeRecord(std::move(*layout));
    PlaceLayout(layout_, *subScene_);
}

void CityBuilder::BakeRoads() {
    const Scene& scene = *Owner().GetScene();
    for (RoadParent* roads : FindAllIn<RoadParent>(scene)) {
        // Baked after the last part has run, since parts can still join nodes to the walkways.
        roads->BakePathData();
        EmptyIslands(*roads);
        if (!hasLaidGrid_) roads->WarnOfTraps();  // a designer has laid them
    }
    for (PedestrianNode* node : FindAllIn<PedestrianNode>(scene)) {
        if (!node->Owner().GetInParents<RoadSegment>()) node->Bake();
    }
}

void CityBuilder::RunParts(bool changeRoads) {
    for (const CityPart* part : Parts()) {
        // Order numbers compare within one kind: a CITY_ROADS_PART with 90 still runs before a
        // CITY_PART with 1.
        if (part->ChangesRoads == changeRoads) part->Add(*this, *plan);
    }
}

SceneCamera& CityBuilder::Camera() {
    if (!camera_) camera_ = Find<SceneCamera>();
    if (!camera_) {
        SceneObject& object = Stage().Create("Camera", &Root());
        object.SetTag("MainCamera");
        camera_ = object.Add<SceneCamera>();
        hasAddedCamera_ = true;
    }
    return *camera_;
}

// A value that differs from its type's default is the scene's own.
void CityBuilder::SetUpBelowOwnValues(Component& settings, const std::function<void()>& setUp) {
    // The scene's values are saved in a second object of the same type, setUp writes to the real
    // one, and then the scene's own are put back. With a default of 10, a scene that says 50 keeps
    // 50 when setUp says 200; one that says 10 gets 200, even if the 10 was chosen.
    const TypeInfo& type = settings.Type();
    const std::unique_ptr<void, void (*)(void*)> own(type.Create(), type.Delete);
    for (const Field& field : type.Fields()) field.Type->Assign(field.In(own.get()), field.In(&settings));
    setUp();
    for (const Field& field : type.Fields()) {
        if (!field.Type->Equal(field.In(own.get()), field.In(type.Default())))
            field.Type->Assign(field.In(&settings), field.In(own.get()));
    }
}

void CityBuilder::List(InitializerBase& initializer) { CollectionExtension::TryToAdd(bootstrap_->initializers, &initializer); }

void CityBuilder::List(RuntimeConfigAwaiterBase& config) {
    CollectionExtension::TryToAdd(configs_->runtimeConfigUpdaters, &config);
}

Furnisher& CityBuilder::Furnishing() {
    if (!canFurnish_) throw std::logic_error("only a CITY_PART can take spots and join nodes to walkways");
    // Made on the first request, so a city whose parts furnish nothing gets no "Junctions" object.
    if (!furnisher_) {
        SceneObject& junctions = Stage().Create("Junctions", subScene_.Get());
        furnisher_.emplace(layout_.Get(), Owner().GetScene()->Roots(), junctions);
    }
    return *furnisher_;
}

}  // namespace city
