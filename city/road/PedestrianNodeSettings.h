#pragma once

#include "city/road/RoadTypes.h"
#include "engine/scene/Component.h"

namespace city {

// On a node where one sits.
class PedestrianNodeSeatSettings : public Component {
public:
    Vec3 baseOffset{0};
    float seatOffset = 0.4f;  // between neighbours
    float enterSeatOffset = 0.4f;
    float seatHeight = 0.6f;
};

// On a node where one stands about. Seconds, least and most.
class PedestrianNodeIdleSettings : public Component {
public:
    static constexpr float MIN_IDLE_TIME = 5;
    static constexpr float MAX_IDLE_TIME = 10;
    Vec2 idleDuration{MIN_IDLE_TIME, MAX_IDLE_TIME};
};

// On a node where one waits for a bus or tram.
class PedestrianNodeStopStationSettings : public Component {
public:
    static constexpr float MIN_IDLE_TIME = 40;
    static constexpr float MAX_IDLE_TIME = 60;
    Vec2 idleDuration{MIN_IDLE_TIME, MAX_IDLE_TIME};
};

}  // namespace city

namespace city::PedestrianBenchPositionHelper {

// Seats stand in a row along the bench, `seatOffset` apart and centred on it.
Vec3 GetSeatPosition(int seatNumber, int seatsCount, float seatOffset, const Vec3& initialPosition, const Vec3& baseOffset,
                     const Quat& initialRotation);

}  // namespace city::PedestrianBenchPositionHelper
