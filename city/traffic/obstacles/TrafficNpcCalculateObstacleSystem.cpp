#include "city/core/Groups.h"
#include "city/core/HashMapHelper.h"
#include "city/pedestrians/Components.h"
#include "city/traffic/Braking.h"
#include "city/traffic/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct NpcHashMapSystem;

namespace {

using People = KeyedLists<NpcHashEntityComponent>;

// The strip of ground on which a car looks for people. Distances are measured along it from the car's centre.
struct Strip {
    Vec3 Origin, Ahead, Side;
    float HalfWidth;
    float Begin, End;  // of the rectangle in which somebody stops the car
    float RadiusSQ;    // ... if he is also this near
    float Horizon;     // beyond the rectangle, in which somebody slows it down
};

// The settings are meant for cars. On a bus their rectangle would end before the front.
Strip StripOf(const TrafficNpcObstacleConfig& config, const Vec3& position, const Vec3& heading, const Vec3& size,
              float horizon) {
    constexpr float LeastGap = 2.5f;
    const Vec3 ahead = NormalizedSafe(Flat(heading));
    const float halfWidth = size.x / 2 + config.SideOffsetX, begin = size.z / 2 * config.RateOffsetZ,
                least = size.z / 2 + LeastGap;
    return {.Origin = position,
            .Ahead = ahead,
            .Side = {ahead.z, 0, -ahead.x},
            .HalfWidth = halfWidth,
            .Begin = begin,
            .End = std::max(begin + config.SquareLength, least),
            .RadiusSQ = std::max(config.CheckDistanceSQ, least * least),
            .Horizon = horizon};
}

void ForPeopleAround(const People& people, const Strip& strip, auto&& visit) {
    constexpr float CellSize = HashMapHelper::DEFAULT_CELL_RADIUS;
    constexpr int MostCells = 16;  // along each axis, whatever the speed is
    const Vec3 near = Flat(strip.Origin) + strip.Ahead * strip.Begin, margin = glm::abs(strip.Side) * strip.HalfWidth;
    const Vec3 far = Flat(strip.Origin) + strip.Ahead * (strip.End + strip.Horizon);
    const Int3 first = CellOf(glm::min(near, far) - margin, CellSize), last = CellOf(glm::max(near, far) + margin, CellSize);
    for (int z = first.z; z <= last.z && z < first.z + MostCells; ++z)
        for (int x = first.x; x <= last.x && x < first.x + MostCells; ++x)
            for (const NpcHashEntityComponent& person : people[CellKey({x, 0, z})]) visit(person);
}

TrafficNpcObstacleComponent LookForPeople(const People& people, const Strip& strip, float maxYDiff) {
    TrafficNpcObstacleComponent found;
    ForPeopleAround(people, strip, [&](const NpcHashEntityComponent& person) {
        const Vec3 offset = person.Position - strip.Origin;
        const float along = Dot(offset, strip.Ahead), aside = Dot(offset, strip.Side);
        if (!person.IsObstacle || std::abs(aside) >= strip.HalfWidth || along <= strip.Begin || std::abs(offset.y) >= maxYDiff)
            return;
        const float room = along - std::min(strip.End, std::sqrt(std::max(strip.RadiusSQ - aside * aside, 0.0f)));
        found.HasObstacle |= room < 0;
        if (room < strip.Horizon) found.Room = std::min(found.Room, room);
    });
    return found;
}

}  // namespace

// A car stands for people right in front of it, and slows down in time for those further along its heading.
struct TrafficNpcCalculateObstacleSystem : System {
    Query<TrafficNpcObstacleComponent, const LocalTransform, const BoundsComponent, const SpeedComponent,
          const TrafficSettingsComponent, Maybe<const TrafficBackwardMovementTag>, On<HasDriverTag>>
        cars_{Required};
    Singleton<NpcHashMap> people_;
    Setting<TrafficNpcObstacleConfigReference> config_;

    void OnUpdate() override {
        const People& people = *people_->NpcMultiHashMap;
        const TrafficNpcObstacleConfig& config = *config_;
        cars_.Parallel([&, frame = Time().Delta](TrafficNpcObstacleComponent& found, const LocalTransform& at,
                                                 const BoundsComponent& bounds, const SpeedComponent& speed,
                                                 const TrafficSettingsComponent& settings,
                                                 const TrafficBackwardMovementTag* backward) {
            const float horizon = Braking(settings.BrakePower, frame).Horizon(speed.Value);
            const Strip strip = StripOf(config, at.Position, backward ? -at.Forward() : at.Forward(), bounds.Size, horizon);
            found = LookForPeople(people, strip, config.MaxYDiff);
        });
    }
};
SYSTEM(TrafficNpcCalculateObstacleSystem).In<HashMapGroup>().After<NpcHashMapSystem>();

}  // namespace city
