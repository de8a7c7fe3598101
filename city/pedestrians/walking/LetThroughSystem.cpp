#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "city/pedestrians/benches/BenchUtils.h"
#include "city/pedestrians/walking/Passers.h"
#include "city/utility/VectorExtensions.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

enum class Side { Nearer, Other };  // of the passer's line

// How far a standing person has to step to that side, so that no passer runs into him.
Vec3 WayToLetPass(std::span<const PassingCharacter> passers, const Vec3& position, float radius, Side wanted) {
    constexpr float SameFloor = 1.5f;  // metres
    constexpr float Notice = 1;        // seconds before they would meet
    Vec3 step = Zero;
    for (const PassingCharacter& passer : passers) {
        const Vec3 way = position - passer.Position, pace = passer.Velocity;
        if (std::abs(way.y) > SameFloor) continue;
        const float speedSQ = LengthSquared(pace), seconds = speedSQ > 0 ? Dot(way, pace) / speedSQ : 0;
        if (seconds < 0 || seconds > Notice) continue;
        const Vec3 beside = Flat(way) - pace * seconds;
        const float room = radius + passer.Radius, distance = Length(beside);
        if (distance >= room) continue;
        const Vec3 side = beside != Zero ? beside / distance : speedSQ > 0 ? Cross(Up, Normalized(pace)) : Right;
        step += side * (wanted == Side::Nearer ? room - distance : -room - distance);
    }
    return step;
}

}  // namespace

struct PersonalSpaceSystem;

// People in view who stand let a player or an officer through, and step back when he has passed.
struct LetThroughSystem : System {
    Query<LocalTransform, PedestrianMovementSettings, const CircleColliderComponent, On<AliveTag, InViewOfCameraTag, IdleTag>,
          Absent<SeatSlotLinkedComponent>, Absent<CustomLocomotionTag>>
        standing_{Required};
    Passers passers_;
    std::vector<Entity> inTheWay_;  // one for each who stands; null: he stays, or steps back

    void OnUpdate() override {
        passers_.Find();
        inTheWay_.assign(standing_.Count(), {});
        standing_.Parallel([&, seconds = Time().Delta](Step self, LocalTransform& at, PedestrianMovementSettings& movement,
                                                       const CircleColliderComponent& collider) {
            const auto isInTheWayAt = [&](const Vec3& place) {
                return WayToLetPass(passers_.Found(), place, collider.Radius, Side::Nearer) != Zero;
            };
            if (isInTheWayAt(at.Position)) return void(inTheWay_[self.Index] = self.Self);
            if (movement.Aside == Zero || isInTheWayAt(at.Position - movement.Aside)) return;
            const Vec3 back = VectorExtensions::Capped(-movement.Aside, movement.WalkingValue * seconds);
            movement.Aside += back;
            at.Position += back;
        });
        // Only the main thread can ask for walls that are scene objects. Few have to step aside in one frame.
        for (const Entity person : inTheWay_)
            if (person && !StepAside(person, Side::Nearer)) StepAside(person, Side::Other);
    }

    // False where the road or a wall is, and when he would have to run into the other.
    bool StepAside(Entity person, Side side) {
        using VectorExtensions::Capped;
        constexpr float Farthest = 0.9f, MostTowardsRoad = 0.3f;  // metres from where he stood
        auto& at = Entities().Edit<LocalTransform>(person);
        auto& movement = Entities().Edit<PedestrianMovementSettings>(person);
        Vec3& aside = movement.Aside;
        const float radius = Entities().Get<const CircleColliderComponent>(person).Radius;
        const Vec3 way = WayToLetPass(passers_.Found(), at.Position, radius, side);
        const bool waits = Entities().Get<const StateComponent>(person).ActionState == ActionState::WaitForGreenLight;
        if (side == Side::Other && Length(way) > Farthest) return false;
        if (waits && Dot(aside + way, at.Forward()) > MostTowardsRoad) return false;
        const Vec3 shoulder = at.Position + way + NormalizedSafe(way) * radius;
        if (LocalAvoidance::MeetsWall(PhysicsWorld::Of(GetWorld()), at.Position, {shoulder})) return false;
        const Vec3 next = Capped(aside + Capped(way, movement.WalkingValue * Time().Delta), Farthest);
        at.Position += next - std::exchange(aside, next);
        return true;
    }
};
SYSTEM(LetThroughSystem).In<EarlyJobGroup>().After<PersonalSpaceSystem>();

}  // namespace city
