#include "city/core/Groups.h"
#include "city/traffic/Components.h"
#include "engine/entities/System.h"

// A car on a rail, or one that aligns itself, is out of the ordinary movement for as long as that lasts.
namespace city {

struct TrafficLeavePlaceSystem;

struct TrafficEnableCustomMovementStateSystem : System {
    Query<Touch<TrafficCustomMovementTag>, Off<TrafficCustomMovementTag>,
          Any<TrafficRailMovementTag, TrafficAccurateAligmentCustomMovementTag>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Each([](Touch<TrafficCustomMovementTag> custom) { custom.Switch(true); });
    }
};
SYSTEM(TrafficEnableCustomMovementStateSystem).In<MainThreadEventGroup>().After<TrafficLeavePlaceSystem>();

struct TrafficDisableCustomMovementStateSystem : System {
    Query<Touch<TrafficCustomMovementTag>, On<TrafficCustomMovementTag>, Absent<TrafficRailMovementTag>,
          Absent<TrafficAccurateAligmentCustomMovementTag>, Absent<TrainTag>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Each([](Touch<TrafficCustomMovementTag> custom) { custom.Switch(false); });
    }
};
SYSTEM(TrafficDisableCustomMovementStateSystem).In<MainThreadEventGroup>().After<TrafficEnableCustomMovementStateSystem>();

}  // namespace city
