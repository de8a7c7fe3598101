#pragma once

#include "city/core/InitializerBase.h"
#include "city/core/RuntimeConfig.h"
#include "city/ground/Furnisher.h"
#include "city/run/CityPlan.h"
#include "engine/scene/SceneBuilder.h"
#include "engine/scene/Stage.h"

namespace engine {
class SceneCamera;
}

namespace city {

class CityBootstrapBase;
class RoadParent;
class RuntimeConfigManager;

// Builds the city of a plan when its scene loads, in this order:
//
//   1. the bootstrap and the core's settings
//   2. the roads: the plan's file, or the scene's own RoadParent, or the plan's grid
//   3. every CITY_ROADS_PART; then the roads are connected
//   4. the layout
//   5. every CITY_PART; then the paths' data are baked
//
// The city then starts by itself. What the scene has already (a bootstrap, a camera, a settings component of a type that is
// asked for or of a derived one) is used, and not added again. What a settings component leaves at its default is the city's.
class CityBuilder : public SceneBuilder {
public:
    Ref<CityPlan> plan;

    static CityBuilder* Of(const Scene& scene);  // null when the scene has none
    void BuildScene() override;
    void OnEnable() override;
    void OnDisable() override;
    bool IsBuilt() const { return isBuilt_; }  // false after a failure, which the log explains

    engine::Stage& Stage() const { return GetStage(); }
    SceneObject& Root() const { return Owner(); }
    // The roads and all else that only becomes entities lie below this object, and go once they have.
    SceneObject& SubScene() const { return *subScene_; }
    RoadParent& Roads() const;                         // a CITY_ROADS_PART puts its segments below it
    bool HasLaidGrid() const { return hasLaidGrid_; }  // the roads are the plan's grid, and no designer's

    CityBootstrapBase& Bootstrap() const;
    GeneralSettingDataSimulation& Settings() const;
    CullConfig& Culling() const;
    SceneCamera& Camera();      // the scene's own, or one that is added now
    bool HasCullPoint() const;  // one that is baked, or one that follows its object
    bool HasAddedCamera() const { return hasAddedCamera_; }
    const CityLayout* Layout() const {
        return layout_.Get();
    }  // null before step 4, and where the scene has sloped ground of its own
    const CitySights& Sights() const { return sights_; }

    // The scene's component of this type. When it has none, a new one on `object`, which `setUp` is then called with. A
    // settings component of the scene gets from `setUp` what it does not say itself.
    template <typename T>
    T& Add(SceneObject& object, const std::function<void(T&)>& setUp = {}) {
        if (T* present = Find<T>()) {
            if constexpr (std::is_base_of_v<SyncConfigBase, T>)
                if (setUp) SetUpBelowOwnValues(*present, [&] { setUp(*present); });
            return *present;
        }
        T& added = object.Add<T>();
        if (setUp) setUp(added);
        return added;
    }
    // The same for a component that sets up a feature when the scene starts, after those named so far ...
    template <typename T>
    T& AddInitializer(const std::function<void(T&)>& setUp = {}) {
        T& initializer = Add<T>(*settingsObject_, setUp);
        List(initializer);
        return initializer;
    }
    // ... and for one that holds a configuration record.
    template <typename T>
    T& AddConfig(const std::function<void(T&)>& setUp = {}) {
        T& config = Add<T>(*settingsObject_, setUp);
        List(config);
        return config;
    }
    template <typename T>
    T* Find() const {
        const std::vector<T*> found = FindAllIn<T>(*Owner().GetScene());
        return found.empty() ? nullptr : found.front();
    }

    // For a CITY_PART that furnishes the city: see Furnisher. The part puts its props below SubScene().
    std::optional<Spot> TakeSpot(const SpotRequest& request) { return Furnishing().TakeSpot(request); }
    bool CanReachWalkway(const Vec3& place) { return Furnishing().CanReachWalkway(place); }
    bool JoinToWalkway(PedestrianNode& node) { return Furnishing().JoinToWalkway(node); }

private:
    template <typename T>
    static std::vector<T*> FindAllIn(const Scene& scene) {
        std::vector<T*> found = engine::Stage::Current().FindAll<T>();
        std::erase_if(found, [&](const T* component) { return component->Owner().GetScene() != &scene; });
        return found;
    }
    static void SetUpBelowOwnValues(Component& settings, const std::function<void()>& setUp);
    void AddCore();
    void AddSettings();
    void AddCulling();
    void LayRoads();
    void LeaveOutOwnStreets();
    void ConnectRoads();
    void AddLayout();
    void BakeRoads();
    void RunParts(bool changeRoads);
    void List(InitializerBase& initializer);
    void List(RuntimeConfigAwaiterBase& config);
    Furnisher& Furnishing();

    Ref<SceneObject> settingsObject_, subScene_;
    Ref<CityBootstrapBase> bootstrap_;
    Ref<RuntimeConfigManager> configs_;
    Ref<GeneralSettingDataSimulation> settings_;
    Ref<CullConfig> culling_;
    Ref<SceneCamera> camera_;
    Ref<RoadParent> roads_;
    RecordRef<CityLayout> layout_;
    CitySights sights_;
    std::optional<Furnisher> furnisher_;  // made on first use
    bool canFurnish_ = false, hasAddedCamera_ = false, hasLaidGrid_ = false, isBuilt_ = false;
};

// What a room wants in the scene of every city. Say it in a .cpp file of the room; lower numbers come first.
//
//     CITY_PART(Traffic, 20) {
//         city.AddConfig<TrafficCommonSettingsAuthoring>([&](auto& config) { config.preferredCount = plan.Cars; });
//         city.AddInitializer<TrafficSystemsInitializer>();
//     }
//
// A CITY_ROADS_PART runs earlier, when the roads are laid but not yet connected. It may change them and add a KeepFree.
struct CityPart {
    CityPart(std::string_view name, int order, bool changesRoads, void (*add)(CityBuilder&, const CityPlan&));
    std::string_view Name;
    int Order;
    bool ChangesRoads;
    void (*Add)(CityBuilder& city, const CityPlan& plan);
};

#define CITY_PART(name, order) CITY_PART_(name, order, false)
#define CITY_ROADS_PART(name, order) CITY_PART_(name, order, true)
#define CITY_PART_(name, order, changesRoads)                                                \
    static void Add##name##Part(::city::CityBuilder& city, const ::city::CityPlan& plan);    \
    static const ::city::CityPart partOf##name(#name, order, changesRoads, Add##name##Part); \
    static void Add##name##Part([[maybe_unused]] ::city::CityBuilder& city, [[maybe_unused]] const ::city::CityPlan& plan)

}  // namespace city
