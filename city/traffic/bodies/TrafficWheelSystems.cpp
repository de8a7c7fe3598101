// Wheels work only while their car is alive and, if it has CullWheelTag, in view.
#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/traffic/Components.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficHullInputSystem;

namespace {

template <typename... Terms>
struct WheelSwitch : System {
    Query<On<TrafficTag>, Terms...> cars_{Required};

    void SwitchAll(bool on) {
        EntityManager& entities = Entities();
        for (const Entity car : cars_.Snapshot()) {
            entities.Switch<TrafficWheelsEnabledTag>(car, on);
            if (!entities.Has<WheelHandlingTag>(car)) continue;
            entities.Switch<WheelHandlingTag>(car, on);
            entities.Switch<VehicleOutput>(car, entities.IsOn<AliveTag>(car));
        }
    }
};

}  // namespace

struct TrafficCullWheelSystem : WheelSwitch<On<CullWheelTag, TrafficWheelsEnabledTag>, NotOn<InViewOfCameraTag>,
                                            NotOn<PreInitInCameraTag>, NotOn<CulledEventTag>> {
    void OnUpdate() override { SwitchAll(false); }
};
SYSTEM(TrafficCullWheelSystem).In<LateEventGroup>();

// A sprung wreck sinks onto its hull.
struct TrafficDisableWheelSystem : WheelSwitch<On<TrafficWheelsEnabledTag>, NotOn<AliveTag>> {
    void OnUpdate() override { SwitchAll(false); }
};
SYSTEM(TrafficDisableWheelSystem).In<SimulationGroup>().After<TrafficHullInputSystem>();

struct TrafficEnableWheelSystem : WheelSwitch<On<CullWheelTag, AliveTag>, Off<TrafficWheelsEnabledTag>,
                                              Any<InViewOfCameraTag, PreInitInCameraTag>, NotOn<CulledEventTag>> {
    void OnUpdate() override { SwitchAll(true); }
};
SYSTEM(TrafficEnableWheelSystem).In<LateSimulationGroup>();

}  // namespace city
