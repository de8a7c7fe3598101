#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/traffic/Crash.h"
#include "city/traffic/collisions/TrafficCollisionUtils.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/physics/Components.h"
#include "engine/physics/PhysicsWorld.h"

#include <map>

namespace city {

struct TrafficCollisionStateSystem;

using namespace TrafficCollisionUtils;

namespace {

// Tells a bang from the pushing that follows it: two bodies sound again only after they have let go of each other.
class HardContacts {
public:
    void Forget(float now) {
        constexpr float CollisionFrequency = 0.1f;
        std::erase_if(latest_, [=](const auto& contact) { return now - contact.second >= CollisionFrequency; });
    }
    bool IsNew(Entity one, Entity other, float now) { return latest_.insert_or_assign(std::minmax(one, other), now).second; }

private:
    std::map<std::pair<Entity, Entity>, float> latest_;
};

// A car's weight on the road is more than a crash needs.
bool IsCarried(const BodyContact& contact) {
    constexpr float Level = 0.7f;
    return std::abs(contact.Normal.y) > Level;
}

}  // namespace

// Turns the contacts of a step into bangs, and stops the cars that have touched each other if drivers do that.
struct TrafficCollisionEventSystem : System {
    Query<On<CarCollisionComponent>> cars_{Required};
    Setting<TrafficCollisionConfigReference> config_;
    HardContacts hard_;

    float Now() const { return static_cast<float>(Time().Elapsed); }

    void OnUpdate() override {
        const EntityManager& entities = Entities();
        const bool driversStop = GetWorld().FindSystem<TrafficCollisionStateSystem>();
        hard_.Forget(Now());
        for (const BodyContact& contact : PhysicsWorld::Of(GetWorld()).Contacts()) {
            const int cars = entities.Has<CarCollisionComponent>(contact.A) + entities.Has<CarCollisionComponent>(contact.B);
            if (cars == 0 || (cars == 1 && IsCarried(contact))) continue;
            if (IsCrash(contact.Impulse) && hard_.IsNew(contact.A, contact.B, Now()))
                Crash(GetWorld(), contact.Point, contact.Impulse);
            if (cars == 1) continue;
            Push(contact.A, contact.B, contact.Impulse);
            Push(contact.B, contact.A, contact.Impulse);
            if (!driversStop) continue;
            const Sides sides =
                CalculateDirection(*config_, entities.Get<LocalTransform>(contact.A), entities.Get<LocalTransform>(contact.B));
            Collide(contact.A, contact.B, sides);
            Collide(contact.B, contact.A, {sides.Target, sides.Source});
        }
    }

    // Cars of the traffic that touch each other in a jam stay where they are. A car that is only shoved can drive away.
    void Push(Entity car, Entity by, float impulse) const {
        const EntityManager& entities = Entities();
        if (!entities.Has<TrafficSkiddingTag>(car)) return;
        const bool isPlayers = entities.Has<PlayerTag>(by);
        const float speed = isPlayers ? std::abs(entities.Get<SpeedComponent>(car).Value) : INFINITY,
                    gained = impulse * entities.Get<BodyMass>(car).InverseMass;
        const bool drivesAway = isPlayers && gained < FastestShove && DrivesOn(entities, car);
        if (gained > SkidSlowing(speed) * Time().Delta && !drivesAway) Entities().Switch<TrafficSkiddingTag>(car, true);
    }

    void Collide(Entity car, Entity other, Sides sides) const {
        if (StopAfterCollision(Entities(), Commands(CommandPoint::EndSimulation), *config_, {car, other, sides, Now()}))
            LoseSpeed(car);
    }

    // A simple body goes by the speed in its records, and would plough on with that until its brakes had taken it away.
    void LoseSpeed(Entity car) const {
        EntityManager& entities = Entities();
        const auto* body = entities.TryGet<BodyVelocity>(car);
        if (!body || entities.Has<TrafficCustomPhysicsTag>(car)) return;
        Vec3& planned = entities.Edit<VelocityComponent>(car).Value;
        if (planned != Zero) planned *= std::clamp(Dot(body->Linear, planned) / LengthSquared(planned), 0.0f, 1.0f);
    }
};
SYSTEM(TrafficCollisionEventSystem).In<PhysicsTriggerGroup>();

}  // namespace city
