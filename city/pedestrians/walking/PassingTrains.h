#pragma once

#include "city/core/Components.h"
#include "city/traffic/Components.h"
#include "city/utility/VectorExtensions.h"
#include "city/vehicles/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <algorithm>
#include <vector>

namespace city {

// Trains and trams that roll. Their drivers only see who is before the nose, and need far to stop. So people beside the tracks
// wait until the last wagon has passed, whatever their light says. A member of a system, which finds them anew in each frame.
class PassingTrains {
public:
    void Find() {
        constexpr float Slowest = 0.1f;       // m/s
        constexpr float BetweenWagons = 1;    // metres
        constexpr float SecondsBeforeIt = 1;  // from farther away, it still stops for people
        found_.clear();
        vehicles_.Each([&](const LocalTransform& at, const BoundsComponent& bounds, const SpeedComponent& speed,
                           const TrafficWagonComponent* wagon) {
            if (speed.Value < Slowest) return;
            const Vec3 half = bounds.Size * 0.5f;
            const float ahead = wagon ? BetweenWagons : std::max(speed.Value * SecondsBeforeIt, BetweenWagons);
            found_.push_back({at.Position, at.Forward(), half.x, -half.z - BetweenWagons, half.z + ahead});
        });
    }

    // Whether the next step towards the aim leads against one, or right before it. Whoever is on the tracks already goes on.
    bool Bar(const Vec3& feet, const Vec3& aim) const {
        constexpr float Step = 1, Room = 0.4f;  // metres
        if (found_.empty()) return false;
        const Vec3 next = feet + VectorExtensions::Capped(Flat(aim - feet), Step);
        return std::ranges::any_of(found_, [&](const Tracks& tracks) {
            return tracks.Include(next, Room) && !tracks.Include(feet) && tracks.Aside(next) < tracks.Aside(feet);
        });
    }

private:
    // Below the train, and where it will be in a moment.
    struct Tracks {
        Vec3 Middle, Ahead;
        float HalfWidth, Begin, End;

        float Aside(const Vec3& place) const { return std::abs(Dot(place - Middle, Vec3(Ahead.z, 0, -Ahead.x))); }
        bool Include(const Vec3& place, float room = 0) const {
            constexpr float SameLevel = 2;
            const float along = Dot(place - Middle, Ahead);
            return along > Begin && along < End && Aside(place) < HalfWidth + room && std::abs(place.y - Middle.y) < SameLevel;
        }
    };

    Query<const LocalTransform, const BoundsComponent, const SpeedComponent, Maybe<const TrafficWagonComponent>,
          Any<TrainTag, TrafficRailMovementTag>>
        vehicles_;
    std::vector<Tracks> found_;
};

}  // namespace city
