#pragma once

#include "city/traffic/wayround/WayRehearsal.h"

// The ground that a car sweeps on a way that leads close by others: nobody touches it there.
namespace city {

class SweptGround {
public:
    SweptGround(std::vector<LocalTransform> poses, const Vec3& size);  // see WayRehearsal.h
    SweptGround(const WayRoundRoad& road, Entity car, const LongWay& way);

    // Whether the car is where it was then.
    bool BeginsAt(const LocalTransform& car) const {
        return poses_.front().Position == car.Position && poses_.front().Rotation == car.Rotation;
    }

    // Metres until the car touches somebody who stays where he is. Whom it touches already, it may get away from.
    std::optional<float> FindTouch(const CarHashEntityComponent& other, float berth) const;
    // Whether a place is on it, or so near.
    bool Reaches(const Vec3& place, float metres) const;

    const Vec3& Low() const { return low_; }
    const Vec3& High() const { return high_; }

private:
    std::vector<LocalTransform> poses_;
    Vec3 size_, low_{INFINITY}, high_{-INFINITY};
};

// Those whom the car would touch if they stayed where they are.
struct OnSweptGround {
    float Metres = EndlessRoom;  // until it touches the first one
    bool IsSomebodyStanding = false;
    std::vector<Entity> Cars{};
};
OnSweptGround FindOnSweptGround(const WayRoundRoad& road, Entity car, const SweptGround& ground, bool hasSetOut);

// Keeps all others off that ground. False: somebody can't stop any more, and the car has not set out yet.
bool KeepOthersOff(const WayRoundRoad& road, Entity car, const SweptGround& ground, const OnSweptGround& inWay, bool hasSetOut);

}  // namespace city
