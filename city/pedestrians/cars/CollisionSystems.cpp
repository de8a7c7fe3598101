// Who is touched by a car. Physics finds that out for those who are live bodies; for all others it is calculated.
#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/pedestrians/Components.h"
#include "city/vehicles/CarFootprint.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/System.h"
#include "engine/physics/PhysicsWorld.h"

namespace city {

struct ReachDestinationSystem;

namespace {

// A little smaller than the car, so that brushing past it is no hit, but longer while it drives.
ObstacleSquare InnerFootprint(const CarHashEntityComponent& car, float speed) {
    constexpr float PointInRectangleObstacleSizeMultiplier = 0.95f, Driving = 1, Lengthening = 1.2f;
    const Vec3 extents = car.BoundsSize * Vec3(0.5f, 0.5f, speed > Driving ? 0.5f * Lengthening : 0.5f);
    return {car, extents * PointInRectangleObstacleSizeMultiplier};
}

// Looks at the cars around one pedestrian, who feels ahead by its radius.
class ContactSearch {
public:
    ContactSearch(const LocalTransform& at, float radius, float step, const CollisionComponent& before)
        : at_(at), radius_(radius), step_(step), contact_(before) {}

    // True when the pedestrian is under the car, so that no other one matters.
    bool operator()(const CarHashEntityComponent& car) {
        constexpr float PedestrianHeight = 2, MinimumCollisionDefaultForce = 2;
        const Vec3 way = car.Position - at_.Position;
        if (std::abs(way.y) >= PedestrianHeight || LengthSquared(Flat(way)) >= car.BoundsSize.z * car.BoundsSize.z)
            return false;

        const Vec3 push = Flat(car.Velocity);
        const ObstacleSquare inner = InnerFootprint(car, Length(push));
        if (inner.Contains(at_.Position)) {
            Note(car);
            contact_.Position = Flat(at_.Position);
            contact_.Force =
                Length(push) < MinimumCollisionDefaultForce ? car.Rotation * Forward * MinimumCollisionDefaultForce : push;
            return true;
        }
        const Vec3 ahead = at_.Forward();
        const std::optional<Vec3> felt = ObstacleSquare(car).FindCrossing(at_.Position, at_.Position + ahead * radius_);
        if (!felt) return false;
        Note(car);
        if (inner.Contains(at_.Position + ahead * (radius_ + step_))) {
            contact_.Position = *felt;
            contact_.Force = push;
        }
        return false;
    }

    const CollisionComponent* Found() const { return isTouched_ ? &contact_ : nullptr; }

private:
    void Note(const CarHashEntityComponent& car) {
        isTouched_ = true;
        contact_.CollidablePosition = car.Position;
        contact_.IsImpulse = false;
    }

    const LocalTransform& at_;
    const float radius_, step_;
    CollisionComponent contact_;
    bool isTouched_ = false;
};

void Stamp(CollisionComponent& contact, float now) {
    if (contact.FirstCollisionTime == 0) contact.FirstCollisionTime = now;
    contact.LastCollisionTimestamp = now;
}

}  // namespace

// A calculated contact lasts for exactly the frames in which it is found.
struct CalculateCollisionSystem : System {
    Query<const LocalTransform, const PedestrianMovementSettings, const CircleColliderComponent, Touch<CollisionComponent>,
          Touch<HasCollisionTag>, Maybe<const PhysicsWorldIndex>, Maybe<const BodyVelocity>>
        people_{Required};
    Singleton<CarHashMap> cars_;

    void OnUpdate() override {
        const CarGrid& cars = *cars_->Cars;
        const float now = static_cast<float>(Time().Elapsed), seconds = Time().Delta;
        people_.Parallel([&](const LocalTransform& at, const PedestrianMovementSettings& movement,
                             const CircleColliderComponent& collider, Touch<CollisionComponent> contact,
                             Touch<HasCollisionTag> touched, const PhysicsWorldIndex* world, const BodyVelocity* body) {
            if (body && IsLiveBody(world)) return;
            ContactSearch search(at, collider.Radius, movement.CurrentMovementSpeed * seconds,
                                 touched.IsOn() ? *contact : CollisionComponent());
            cars.Near(at.Position, CarReach, search);
            if (const CollisionComponent* found = search.Found()) Stamp(contact.Edit() = *found, now);
            else if (touched.IsOn()) contact.Set({});
            touched.Switch(search.Found());
        });
    }
};
SYSTEM(CalculateCollisionSystem).In<SimulationGroup>().After<ReachDestinationSystem>();

struct PhysicsCollisionEventSystem : System {
    LiveBodies<On<CollisionComponent, BodyVelocity>> bodies_;

    void OnUpdate() override {
        if (bodies_.IsEmpty()) return;
        for (const BodyContact& contact : PhysicsWorld::Of(GetWorld()).Contacts()) {
            Note(contact.A, contact.B, contact.Point, contact.Normal * contact.Impulse);
            Note(contact.B, contact.A, contact.Point, -contact.Normal * contact.Impulse);
        }
    }

    void Note(Entity person, Entity car, const Vec3& point, const Vec3& impulse) {
        if (!Entities().Has<CarTag>(car) || !Entities().Has<CollisionComponent>(person)) return;
        CollisionComponent& contact = Entities().Edit<CollisionComponent>(person);
        contact.CollidablePosition = Entities().Get<LocalTransform>(car).Position;
        contact.Position = point;
        contact.Force = impulse;
        contact.IsImpulse = true;
        Stamp(contact, static_cast<float>(Time().Elapsed));
        if (Entities().Has<HasCollisionTag>(person)) Entities().Switch<HasCollisionTag>(person, true);
    }
};
SYSTEM(PhysicsCollisionEventSystem).In<PhysicsTriggerGroup>();

// Bodies that rest against each other do not touch in every step, so their contact ends only after a while without any.
struct PhysicsCollisionStateSystem : System {
    Query<CollisionComponent, On<HasCollisionTag>, Touch<HasCollisionTag>> touched_{Required};

    void OnUpdate() override {
        constexpr float MinCollisionTime = 0.3f;
        const auto now = static_cast<float>(Time().Elapsed);
        touched_.Each([&](CollisionComponent& contact, Touch<HasCollisionTag> touched) {
            if (now - contact.LastCollisionTimestamp < MinCollisionTime) return;
            contact.FirstCollisionTime = contact.LastCollisionTimestamp = 0;
            touched.Switch(false);
        });
    }
};
SYSTEM(PhysicsCollisionStateSystem).In<SimulationGroup>().After<CalculateCollisionSystem>();

}  // namespace city
