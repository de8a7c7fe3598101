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
    static constexpr float Reach = CarReach + 5;

    ContactSearch(const LocalTransform& at, float radius, float step, const CollisionComponent& before)
        : at_(at), radius_(radius), step_(step), contact_(before) {
        constexpr float Unseen = 9, FastestCar = 25;  // so many metres are left of the way to a car just beyond reach
        Expect(Unseen, FastestCar);
    }

    // True when the pedestrian is under the car, so that no other one matters.
    bool operator()(const CarHashEntityComponent& car) {
        constexpr float MinimumCollisionDefaultForce = 2;
        const Vec3 way = car.Position - at_.Position, push = Flat(car.Velocity);
        const float gap = GapTo(car, way), speed = Length(push);
        Expect(gap, speed + SpeedingUp);
        if (gap > radius_ || !IsLevelWith(car, at_.Position) || LengthSquared(Flat(way)) >= car.BoundsSize.z * car.BoundsSize.z)
            return false;

        const ObstacleSquare inner = InnerFootprint(car, speed);
        if (inner.Contains(at_.Position)) {
            Note(car);
            contact_.Force =
                speed < MinimumCollisionDefaultForce ? car.Rotation * Forward * MinimumCollisionDefaultForce : push;
            return true;
        }
        const Vec3 ahead = at_.Forward();
        if (!ObstacleSquare(car).FindCrossing(at_.Position, at_.Position + ahead * radius_)) return false;
        Note(car);
        if (inner.Contains(at_.Position + ahead * (radius_ + step_))) contact_.Force = push;
        return false;
    }

    const CollisionComponent* Found() const { return isTouched_ ? &contact_ : nullptr; }

    // Until a car could have come near, while the pedestrian itself stays around its place.
    ContactRestComponent Rest(float now) const { return {.Until = now + seconds_, .Margin = margin_, .Place = at_.Position}; }

private:
    static constexpr float SpeedingUp = 3;  // m/s that a car may gain while somebody rests

    // Both may move: a third of the gap between them is the pedestrian's, the rest the car's.
    void Expect(float gap, float speed) {
        const float third = (gap - radius_ - step_) / 3;
        margin_ = std::min(margin_, third);
        seconds_ = std::min(seconds_, 2 * third / speed);
    }

    // At least so many metres lie between somebody and the car's footprint, as long as it may be.
    static float GapTo(const CarHashEntityComponent& car, const Vec3& way) {
        constexpr float HalfLength = 0.6f, HalfWidth = 0.5f;
        const Vec3 forward = car.Rotation * Forward;
        const float ahead = std::abs(way.x * forward.x + way.z * forward.z);
        const float beside = std::abs(way.x * forward.z - way.z * forward.x);
        return std::max(ahead - HalfLength * car.BoundsSize.z, beside - HalfWidth * car.BoundsSize.x);
    }

    void Note(const CarHashEntityComponent& car) {
        isTouched_ = true;
        contact_.CollidablePosition = car.Position;
        contact_.CollidableVelocity = car.Velocity;
        contact_.CollidableSize = car.BoundsSize;
        contact_.IsImpulse = false;
    }

    const LocalTransform& at_;
    const float radius_, step_;
    CollisionComponent contact_;
    float margin_ = INFINITY, seconds_ = INFINITY;
    bool isTouched_ = false;
};

bool Rests(const ContactRestComponent* rest, const Vec3& place, float now) {
    return rest && now < rest->Until && DistanceSquared(place, rest->Place) < rest->Margin * rest->Margin;
}

void Stamp(CollisionComponent& contact, float now) {
    if (contact.FirstCollisionTime == 0) contact.FirstCollisionTime = now;
    contact.LastCollisionTimestamp = now;
}

}  // namespace

// A calculated contact lasts for exactly the frames in which it is found. Most people are far from all cars, and look again
// only when one could have come near: after up to 0.25 s, which is how late somebody may notice a car that appears out of
// nowhere.
struct CalculateCollisionSystem : System {
    Query<const LocalTransform, const PedestrianMovementSettings, const CircleColliderComponent, Touch<CollisionComponent>,
          Touch<HasCollisionTag>, Maybe<ContactRestComponent>, Maybe<const PhysicsWorldIndex>, Maybe<const BodyVelocity>>
        people_{Required};
    Singleton<CarHashMap> cars_;

    void OnUpdate() override {
        const CarGrid& cars = *cars_->Cars;
        const float now = static_cast<float>(Time().Elapsed), seconds = Time().Delta;
        people_.Parallel([&](const LocalTransform& at, const PedestrianMovementSettings& movement,
                             const CircleColliderComponent& collider, Touch<CollisionComponent> contact,
                             Touch<HasCollisionTag> touched, ContactRestComponent* rest, const PhysicsWorldIndex* world,
                             const BodyVelocity* body) {
            if ((!touched.IsOn() && Rests(rest, at.Position, now)) || (body && IsLiveBody(world))) return;
            ContactSearch search(at, collider.Radius, movement.CurrentMovementSpeed * seconds,
                                 touched.IsOn() ? *contact : CollisionComponent());
            cars.Near(at.Position, ContactSearch::Reach, search);
            if (rest) *rest = search.Rest(now);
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
            Note(contact.A, contact.B, contact.Normal * contact.Impulse);
            Note(contact.B, contact.A, -contact.Normal * contact.Impulse);
        }
    }

    void Note(Entity person, Entity car, const Vec3& impulse) {
        if (!Entities().Has<CarTag>(car) || !Entities().Has<CollisionComponent>(person)) return;
        CollisionComponent& contact = Entities().Edit<CollisionComponent>(person);
        contact.CollidablePosition = Entities().Get<LocalTransform>(car).Position;
        const auto* velocity = Entities().TryGet<const VelocityComponent>(car);
        contact.CollidableVelocity = velocity ? velocity->Value : Zero;
        const auto* bounds = Entities().TryGet<const BoundsComponent>(car);
        contact.CollidableSize = bounds ? bounds->Size : Zero;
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
