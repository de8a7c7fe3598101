#pragma once

#include "city/core/SimulationBootstrap.h"
#include "city/run/CityBuilder.h"
#include "engine/frame/FrameLoop.h"

namespace city {

// Loads the city's scene and runs its life frame by frame: what the game, tests and benchmarks run.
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
    static constexpr std::string_view DefaultScene = "Scenes/City";

    // Both throw a std::runtime_error when the scene is missing or its city cannot be built.
    explicit CityRun(const CityValues& values = {});  // these take the place of all values in the plan
    // Any scene. If it has a CityBuilder, `edit` may change its plan before the city is built.
    CityRun(std::string_view scene, const std::function<void(CityPlan&)>& edit);
    CityRun(const CityRun&) = delete;

    // Bakes the scene and runs the start-up to its end. False, and a line in the log, when that takes over a minute of the
    // city's time.
    bool Start();
    void Frame(float seconds = 1 / 60.0f) { loop_.Frame(seconds); }
    void Run(double seconds, float frame = 1 / 60.0f);  // also while a dialog stops the city's time

    engine::Stage& Stage() { return stage_; }
    EntityManager& Entities() const;
    void SetCullPoint(const Vec3& position);
    Vec3 CullPoint() const { return cullPoint_; }

    // Null in a scene that is no city. There, all that follows throws.
    CityBuilder* Builder() const { return builder_.Get(); }
    GeneralSettingDataSimulation& Settings() const { return builder_->Settings(); }
    CullConfig& Culling() const { return builder_->Culling(); }
    SceneCamera& Camera() const { return builder_->Camera(); }  // what it shows matters to culling by view
    SceneObject& Root() const { return builder_->Root(); }
    SceneObject& SubScene() const { return builder_->SubScene(); }
    template <typename T>
    T& AddInitializer() {
        return builder_->AddInitializer<T>();
    }
    template <typename T>
    T& AddConfig() {
        return builder_->AddConfig<T>();
    }

private:
    struct DefaultWorld {
        DefaultWorld();
        ~DefaultWorld();
    };

    engine::Stage stage_;
    FrameLoop loop_;
    DefaultWorld world_;
    Ref<CityBuilder> builder_;
    Vec3 cullPoint_{0, 0, 0};
};

}  // namespace city
