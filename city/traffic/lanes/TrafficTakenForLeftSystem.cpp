#include "city/core/Groups.h"
#include "city/npc/Components.h"
#include "city/traffic/Braking.h"
#include "city/traffic/Components.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct TrafficObstacleSystem;

namespace {

constexpr float Near = 14;      // metres
constexpr float Patience = 15;  // seconds

// How far ahead another car is, from bumper to bumper. None: it stands beside the way, or behind.
std::optional<float> GapAhead(const CarHashEntityComponent& car, const CarHashEntityComponent& other) {
    const Vec3 offset = Conjugate(car.Rotation) * (other.Position - car.Position);
    const bool isInWay = offset.z > 0 && std::abs(offset.x) < (car.BoundsSize.x + other.BoundsSize.x) / 2;
    return isInWay ? std::optional(offset.z - (car.BoundsSize.z + other.BoundsSize.z) / 2) : std::nullopt;
}

}  // namespace

// Somebody who keeps to no path, such as the player, may sit in his car in a lane for ever, or stand there on foot. Those
// behind wait for a while, not counting red lights, and then get round him as if he had left a car there.
struct TrafficTakenForLeftSystem : System {
    Query<const LocalToWorld, const BoundsComponent, const SpeedComponent, Maybe<const TrafficTakenForLeftTag>,
          On<CarTag, TrafficCustomRaycastTargetTag, HasDriverTag>, Absent<TrafficTag>>
        strangers_;
    Query<const LocalToWorld, const VelocityComponent, Maybe<const TrafficTakenForLeftTag>, On<NpcTag>> onFoot_;
    Singleton<CarHashMap> cars_;

    void OnUpdate() override {
        CommandBuffer commands(Entities());
        strangers_.Each([&](Entity car, const LocalToWorld& at, const BoundsComponent& bounds, const SpeedComponent& speed,
                            const TrafficTakenForLeftTag* isTaken) {
            const CarHashEntityComponent self{
                .Entity = car, .Position = at.Position, .Rotation = at.Rotation, .BoundsSize = bounds.Size};
            Mark(commands, car, isTaken, HasStopped(speed.Value) && (isTaken || HoldsUpOthers(self)));
        });
        onFoot_.Each([&](Entity person, const LocalToWorld& at, const VelocityComponent& velocity,
                         const TrafficTakenForLeftTag* isTaken) {
            const bool stands = Entities().IsOn<AliveTag>(person) && HasStopped(Length(Flat(velocity.Value)));
            Mark(commands, person, isTaken, stands && (isTaken || IsAwaited(person, at.Position)));
        });
        commands.Play();
    }

    static void Mark(CommandBuffer& commands, Entity stranger, bool isTaken, bool isTakenNow) {
        if (isTakenNow && !isTaken) commands.Add<TrafficTakenForLeftTag>(stranger);
        if (!isTakenNow && isTaken) commands.Remove<TrafficTakenForLeftTag>(stranger);
    }

    // By a driver who stands for him.
    bool IsAwaited(Entity person, const Vec3& position) const {
        bool isAwaited = false;
        cars_->Cars->Near(position, Near + LongestCar, [&](const CarHashEntityComponent& car) {
            const auto* stuck = Entities().TryGet<const TrafficStuckInfoComponent>(car.Entity);
            const auto* people = Entities().TryGet<const TrafficNpcObstacleComponent>(car.Entity);
            isAwaited |= stuck && people && people->HasObstacle && people->Nearest == person && stuck->HeldSeconds > Patience;
            return isAwaited;
        });
        return isAwaited;
    }

    // Without being held up himself.
    bool HoldsUpOthers(const CarHashEntityComponent& stranger) const {
        bool isAwaited = false, isInQueue = false;
        cars_->Cars->Near(stranger.Position, Near + LongestCar, [&](const CarHashEntityComponent& car) {
            const auto* stuck = Entities().TryGet<const TrafficStuckInfoComponent>(car.Entity);
            if (!stuck || !Entities().Has<HasDriverTag>(car.Entity)) return false;
            isInQueue |= GapAhead(stranger, car).value_or(Near) < Near;
            isAwaited |= stuck->HeldSeconds > Patience && GapAhead(car, stranger).value_or(Near) < Near;
            return false;
        });
        return isAwaited && !isInQueue;
    }
};
SYSTEM(TrafficTakenForLeftSystem).In<TrafficSimulationGroup>().Before<TrafficObstacleSystem>();

}  // namespace city
