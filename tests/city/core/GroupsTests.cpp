/*
 * Checks the complete tree of groups and points that a new world schedules. The printed schedule
 * is reduced to the lines that do not end in "System" and compared as text, so both the order from
 * top to bottom and the nesting, shown by indentation, are fixed. Adding, moving or renaming a
 * group therefore means changing the expected text as well.
 */
#include "city/core/Groups.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

#include <sstream>

namespace city {
namespace {

TEST(Groups, RunInTheOrderThatAllSystemsRelyOn) {
    // The capture has to exist before the world does, so that messages logged while the schedule
    // is built are seen by the last check.
    LogCapture log;
    // Groups and points only; systems come and go.
    std::string groups;
    std::istringstream schedule(World().Schedule());
    for (std::string line; std::getline(schedule, line);)
        if (!line.ends_with("System")) groups += line + '\n';
    EXPECT_EQ(groups, R"(InitializationPhase
  InitGroup
    DestroyGroup
    DummyGroup
  BeginInitializationPoint
  LateInitGroup
    MainThreadInitGroup
    SpawnerGroup
  EndInitializationPoint
  BeforeObjectPhysicsFixedStepGroup
SimulationPhase
  BeginSimulationGroup
    SceneSyncGroup
    StructuralSystemGroup
      StructuralInitGroup
      TrafficProcessNodeGroup
      MainThreadEventGroup
      MainThreadEventPlaybackGroup
      TrafficAreaSimulationGroup
      CleanupGroup
  BeginSimulationPoint
  EarlySimulationGroup
    PreEarlyJobGroup
      CullSimulationGroup
      EarlyEventGroup
      HashMapGroup
    EarlyJobGroup
      NavSimulationGroup
  FixedStepPhase
    FixedStepGroup
      PedestrianFixedSimulationGroup
      TrafficFixedUpdateGroup
    PhysicsSimGroup
    PhysicsPhase
      PhysicsInitializationPhase
      RaycastGroup
      PhysicsSimulationPhase
        BeforeBodyExportPhase
    PhysicsTriggerGroup
  BeforeTransformGroup
  TransformPhase
  SimulationGroup
    TrafficSimulationGroup
    TrafficInputGroup
    CarSimulationGroup
  LateSimulationPhase
    LateSimulationGroup
      TrafficLateSimulationGroup
      LateEventGroup
  EndSimulationPoint
PresentationPhase
  BeginPresentationGroup
  BeginPresentationPoint
)");
    // The message is only evaluated when the check fails, so Lines()[0] is never read from an
    // empty list.
    EXPECT_TRUE(log.Lines().empty()) << log.Lines()[0].Text;
}

}  // namespace
}  // namespace city
