/*
 * Builds a playable scene in code and drives it frame by frame for tests. A test changes the
 * public settings first, calls Load to assemble and wake the objects, and then advances time with
 * Run or RunUntilStarted. The entities live in the default world, which exists exactly as long as
 * this object unless a test replaces it.
 */
#pragma once

#include "city/core/CitySettingsInitializer.h"
#include "city/core/CullConfig.h"
#include "city/core/FeatureInitializers.h"
#include "city/core/RuntimeConfigManager.h"
#include "city/core/SimulationBootstrap.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/scene/Stage.h"

#include <functional>

namespace city {

// A small game scene that starts through its bootstrap, frame by frame.
struct GameScene {
    // The stage must stay declared before the loop, since members are initialized in this order
    // and the loop is built from the stage.
    Stage stage;
    FrameLoop loop{stage};
    GeneralSettingDataSimulation settings;
    CullConfig cullConfig;
    Ref<SimulationBootstrap> bootstrap;
    bool hasCullPoint = true;
    // Adds what the test needs to the scene, before it is baked.
    std::function<void(SceneObject& root)> furnish;

    GameScene() { World::CreateDefault(); }
    // The destructor body runs before the members are destroyed, so the world goes while the stage
    // still exists.
    ~GameScene() { World::DisposeDefault(); }

    EntityManager& Entities() const { return World::Default().Entities(); }

    // Everything is assembled below a template root and only then woken in the scene, so the
    // bootstrap starts with its list of initializers complete. The settings, cullConfig,
    // hasCullPoint and furnish are used here, so set them before the call.
    Scene& Load() {
        SceneObject& root = stage.CreateTemplate("City");
        auto& boot = stage.Create("Bootstrap", &root).Add<SimulationBootstrap>();
        auto& initializers = stage.Create("Initializers", &root);
        auto& settingsInitializer = initializers.Add<CitySettingsSimulationInitializer>();
        settingsInitializer.settings = settings;
        auto& configs = initializers.Add<RuntimeConfigManager>();
        auto& cull = initializers.Add<CullConfigAuthoring>();
        cull.cullConfig = cullConfig;
        configs.runtimeConfigUpdaters = {cull};
        boot.autoBootstrap = true;
        boot.initializers = {settingsInitializer, configs, initializers.Add<CitySimulationInitializer>(),
                             initializers.Add<CoreSimulationSystemsInitializer>()};
        if (hasCullPoint) stage.Create("Cull point", &root).Add<CullPointEntityAuthoring>();
        if (furnish) furnish(root);
        bootstrap = boot;

        Scene& scene = stage.CreateScene("Game");
        SceneObject* roots[] = {&root};
        stage.Wake(scene, roots);
        return scene;
    }

    void Run(double seconds) {
        // Adding 0.5 rounds to the nearest frame. Without it 0.58 s, whose product with 50 is
        // slightly below 29 in floating point, would run 28 frames.
        for (int frame = 0; frame < static_cast<int>(seconds * 50 + 0.5); ++frame) loop.Frame(0.02f);
    }
    bool RunUntilStarted(double most = 10) {
        // Needs Load first, as bootstrap is null until then. The limit counts simulated seconds,
        // so the default of 10 gives up after about 500 frames.
        for (double waited = 0; waited < most && bootstrap->Progress() < 1; waited += 0.02) loop.Frame(0.02f);
        return bootstrap->Progress() >= 1;
    }
};

}  // namespace city
