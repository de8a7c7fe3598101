#include "city/core/Groups.h"
#include "city/traffic/Components.h"
#include "engine/base/Maths.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficLooseBodySystem;
struct TrafficProcessMovementDataSystem;

// Turns the wheels that only look like it.
struct CarSimpleWheelSystem : System {
    Query<CarWheelsComponent, const CarWheelLayout, const SpeedComponent, const TrafficMovementComponent,
          On<TrafficWheelsEnabledTag>, Absent<TrafficCustomPhysicsTag>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([step = Time().Delta](CarWheelsComponent& wheels, const CarWheelLayout& layout,
                                             const SpeedComponent& speed, const TrafficMovementComponent& movement) {
            if (layout.Radius > 0) wheels.Spin = std::fmod(wheels.Spin + speed.Value * step / layout.Radius, 2 * Pi);
            wheels.Steering = movement.SteeringAngle;
        });
    }
};
SYSTEM(CarSimpleWheelSystem).In<TrafficFixedUpdateGroup>().After<TrafficProcessMovementDataSystem, TrafficLooseBodySystem>();

}  // namespace city
