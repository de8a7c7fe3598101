#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/core/SimulationBootstrap.h"
#include "city/run/CityPlan.h"
#include "engine/base/Maths.h"
#include "engine/frame/FrameLoop.h"
#include "engine/scene/Stage.h"

namespace engine {
class SceneCamera;
}

namespace city {

class CullConfig;
class GeneralSettingDataSimulation;

// A whole city made by code, and its life frame by frame: what the game, tests and benchmarks run.
//
//   CityRun city({.Roads = {.Columns = 10, .Rows = 10}, .Cars = 500});
//   city.Settings().changeLaneSupport = false;       // everything can be changed until the start
//   city.Start();
//   city.SetCullPoint({300, 0, 100});
//   city.Run(60);
//   city.Entities()...
//
// It is the default world and the current stage, so each peer can have one at a time.
class CityRun {
public:
    explicit CityRun(const CityPlan& plan = {});
    ~CityRun();
    CityRun(const CityRun&) = delete;

    // Bakes the scene and runs the start-up to its end. False, and a line in the log, when that takes over a minute of the
    // city's time.
    bool Start();
    void Frame(float seconds = 1 / 60.0f) { loop_.Frame(seconds); }
    void Run(double seconds, float frame = 1 / 60.0f);

    engine::Stage& Stage() { return stage_; }
    EntityManager& Entities() const;
    GeneralSettingDataSimulation& Settings() const { return *settings_; }
    CullConfig& Culling() const { return *culling_; }
    SceneCamera& Camera() const { return *camera_; }  // what it shows matters to culling by view

    void SetCullPoint(const Vec3& position);
    Vec3 CullPoint() const;

    // The game scene. The roads and everything else that becomes entities lie below the second one, and go once they have.
    SceneObject& Root() const { return *root_; }
    SceneObject& SubScene() const { return *subScene_; }

    // Adds a component that sets up a feature when the scene starts, after those there are ...
    template <typename T>
    T& AddInitializer() {
        T& initializer = initializers_->Add<T>();
        bootstrap_->initializers.push_back(initializer);
        return initializer;
    }
    // ... or one that holds a configuration record.
    template <typename T>
    T& AddConfig() {
        T& config = initializers_->Add<T>();
        AddUpdater(config);
        return config;
    }

private:
    void LayRoads(const CityPlan& plan);
    void AddUpdater(RuntimeConfigAwaiterBase& config);

    engine::Stage stage_;
    FrameLoop loop_;
    Ref<SceneObject> root_, initializers_, subScene_;
    Ref<SimulationBootstrap> bootstrap_;
    Ref<GeneralSettingDataSimulation> settings_;
    Ref<CullConfig> culling_;
    Ref<SceneCamera> camera_;
    Vec3 cullPoint_{0, 0, 0};
};

// What a room wants in the scene of every such city. Say it in a .cpp file of the room; lower numbers come first.
//
//     CITY_PART(Traffic, 20) {
//         city.AddConfig<TrafficCommonSettingsAuthoring>().preferredCount = plan.Cars;
//         city.AddInitializer<TrafficSystemsInitializer>();
//     }
struct CityPart {
    CityPart(std::string_view name, int order, void (*add)(CityRun&, const CityPlan&));
    std::string_view Name;
    int Order;
    void (*Add)(CityRun& city, const CityPlan& plan);
};

#define CITY_PART(name, order)                                                        \
    static void Add##name##Part(::city::CityRun& city, const ::city::CityPlan& plan); \
    static const ::city::CityPart partOf##name(#name, order, Add##name##Part);        \
    static void Add##name##Part([[maybe_unused]] ::city::CityRun& city, [[maybe_unused]] const ::city::CityPlan& plan)

}  // namespace city
