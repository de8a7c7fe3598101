#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

#include <functional>
#include <string_view>
#include <variant>

// The commands that bring a city to life once its systems exist. A room adds its own in any of its .cpp files:
//
//     static void TrafficSpawnCommand(Component& host) { ... }       // ends within the call
//     STARTUP_COMMAND(TrafficSpawnCommand, TrafficSpawn);
//
//     static Routine WaitForTrafficCommand(Component& host) { ... }  // the next command begins when it has ended
//     STARTUP_COMMAND(WaitForTrafficCommand, WaitForTraffic);
//
// `host` is the scene's SimulationBootstrap. A command runs in every game scene, so it returns at once when the scene lacks
// its feature.
namespace city {

// In the order in which they run. Commands of one step run in the order of their names.
enum class StartupStep {
    LaunchPedestrianConversion,
    LaunchTrafficConversion,  // from here on a copy of a car's template can drive
    PlayerSpawn,              // begins with the commands of SimulationBootstrap::RegisterPlayerSpawn
    SceneSectionLoaded,       // the ground under the cull point
    InitialNodeInit,          // culling starts
    PedestrianNodeInit,
    TrafficNodeInit,
    EnableSceneSystems,
    InitialGraphResolve,  // from here on the loaded roads are joined
    PedestrianSpawn,
    TrainSpawn,
    TrafficSpawn,
    WaitForTraffic,
    WaitForPedestrian,
    PostSpawnPedestrian,
};

// Seconds of game time for which a command waits for something that may never come.
constexpr double MaxAwaitTime = 2;

// Waits while the condition holds, but no longer than so many seconds of game time.
Routine WaitAtMost(Component& host, double seconds, std::function<bool()> condition);

// Registers a command; see STARTUP_COMMAND.
struct StartupCommand {
    using Function = std::variant<void (*)(Component& host), Routine (*)(Component& host)>;
    StartupCommand(std::string_view name, StartupStep step, Function run);

    std::string_view Name;
    StartupStep Step;
    Function Run;
};

#define STARTUP_COMMAND(function, step) \
    static const ::city::StartupCommand startup##function(#function, ::city::StartupStep::step, function)

}  // namespace city
