#include "city/core/Components.h"
#include "city/core/Ground.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/npc/BulletEntities.h"
#include "city/npc/Components.h"
#include "city/npc/FairFire.h"
#include "city/npc/Steering.h"
#include "city/player/Components.h"
#include "city/player/band/Attackers.h"
#include "city/player/band/AwayFromRoad.h"
#include "city/player/band/Formation.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct PlayerTargetSystem;

namespace {

constexpr float NearestPlace = 1, FarthestPlace = 1.9f;     // metres from the leader
constexpr float LeaderStays = 0.2f;                         // a leader who moves less far is not followed
constexpr float AngleBetweenPlaces = 40, AngleSpread = 15;  // radians: the places lie all around
constexpr float SecondsBetweenDraws = 2;
constexpr float FarthestInAFight = 7, LeftBehind = 12;  // metres from the leader
constexpr float Walking = 1;                            // m/s: a slower leader stands
constexpr double StandsAfter = 0.7;                     // s: a leader who only turns has not come to a halt

}  // namespace

Vec3 FormationPoint(PlayerMobNpcComponent& member, const Vec3& position, const BandLeader& leader, float now, uint32_t seed) {
    float distance = (NearestPlace + FarthestPlace) / 2, offset = 0;
    if (now > member.NextUnlockTime) {
        member.NextUnlockTime = now + SecondsBetweenDraws;
        member.PreviousPlayerPosition = leader.Position;
        RandomGenerator random(seed);
        random.NextUInt();
        distance = random.NextFloat(NearestPlace, FarthestPlace);
        offset = random.NextFloat(-AngleSpread, AngleSpread);
    }
    Vec3 towardsLeader = Normalized(Flat(leader.Position - position));
    if (towardsLeader == Zero) towardsLeader = Forward;
    const float turn = static_cast<float>(member.SideIndex) * AngleBetweenPlaces + offset;
    return leader.Position - AngleAxis(turn * RadiansToDegrees, Up) * towardsLeader * (distance + leader.Radius);
}

struct LeadersCar {
    Vec3 Position, Right;
    float HalfWidth;
};

// Beside the car, on the side where somebody is, so that he need not pass it: it may drive on at any time, forwards or
// backwards. Whoever is far behind comes up on the pavement beside its lane.
static Vec3 BesideCar(const LeadersCar& car, const Vec3& position) {
    constexpr float Gap = 0.6f;  // metres that the nearest of the band leaves
    const Vec3 offset = position - car.Position;
    const bool isLeft = Dot(offset, car.Right) < 0 && Length(Flat(offset)) < LeftBehind;
    return car.Position + car.Right * ((car.HalfWidth + FarthestPlace + Gap) * (isLeft ? -1.0f : 1.0f));
}

// Tells the player's band where to walk and what to shoot at.
struct PlayerMobTargetSystem : System {
    Query<On<PlayerTag>, const LocalToWorld> players_{Required};      // in both worlds
    Query<const CrossHairComponent, const LocalToWorld> crossHairs_;  // none where nobody has a weapon
    Query<const LocalTransform, const CircleColliderComponent, NpcTargetComponent, PlayerMobNpcComponent, Absent<PlayerTag>>
        band_{Required};
    Attackers attackers_;
    Shooters shooters_;
    Singleton<CarHashMap> cars_;

    struct Lead {  // what the whole band goes by
        BandLeader Leader;
        std::optional<LeadersCar> Car;  // in which he sits
        // Where the band gathers when the leader stands: off the road, since traffic would wait for it. None: he goes on.
        std::optional<Vec3> Halt;
        bool Shoots = false;
        Vec3 Aim{0, 0, 0};
        float Now = 0;  // seconds
        uint32_t Seed = 0;
    };

    void OnUpdate() override {
        if (players_.Count() != 1) return;
        const Lead lead = LeadOf(players_.Single());
        band_.Each([&](const LocalTransform& at, const CircleColliderComponent& collider, NpcTargetComponent& target,
                       PlayerMobNpcComponent& member) {
            member.IsShotFrom = FindShooter(shooters_, at.Position);
            ChoosePlace(lead, at.Position, collider.Radius, member, target);
            ChooseFoe(lead, at.Position, member, target);
        });
    }

private:
    double goesOn_ = 0;  // when the leader last did

    Lead LeadOf(Entity player) {
        const auto* car = Entities().TryGet<const BoundsComponent>(player);
        const auto* velocity = Entities().TryGet<const VelocityComponent>(player);
        const auto* input = Entities().TryGet<const InputComponent>(player);  // none for one that the scene brings
        const std::vector<Entity> crossHairs = crossHairs_.Snapshot();
        const LocalToWorld& at = Entities().Get<LocalToWorld>(player);
        const Vec3 place = at.Position;
        if (!velocity || Length(Flat(velocity->Value)) > Walking) goesOn_ = Time().Elapsed;
        const bool stands = Time().Elapsed - goesOn_ > StandsAfter;
        return {.Leader = {place, car ? Length(Flat(car->Size)) / 2 : 0},
                .Car = car ? std::optional<LeadersCar>({place, at.Rotation * Right, car->Size.x / 2}) : std::nullopt,
                .Halt = stands ? std::optional(AwayFromRoad(place)) : std::nullopt,
                .Shoots = !crossHairs.empty() && input && input->ShootInput != Zero,
                .Aim = OnGround(crossHairs.empty() ? place : Entities().Get<LocalToWorld>(crossHairs.front()).Position),
                .Now = static_cast<float>(Time().Elapsed),
                .Seed = SharedRandom().NextUInt()};
    }

    void ChoosePlace(const Lead& lead, const Vec3& position, float radius, PlayerMobNpcComponent& member,
                     NpcTargetComponent& target) const {
        constexpr float Aside = 0.6f;  // metres by which whoever stands makes room for the others, without coming back
        const bool halts = (lead.Halt || lead.Car) && !member.IsShotFrom;
        const BandLeader leader = lead.Car ? BandLeader{AwayFromRoad(BesideCar(*lead.Car, position))}
                                  : halts  ? BandLeader{*lead.Halt}
                                           : lead.Leader;
        const float farthest = member.IsShotFrom ? FarthestInAFight : FarthestPlace + (target.HasMovementTarget ? 0 : Aside);
        target.HasMovementTarget = Distance(member.PreviousPlayerPosition, leader.Position) > LeaderStays ||
                                   Length(Flat(position - leader.Position)) > farthest + leader.Radius ||
                                   (halts && IsInWayOfCars(position));
        if (!target.HasMovementTarget) return;
        const Vec3 place =
            UpToCars(*cars_->Cars, leader.Position, FormationPoint(member, position, leader, lead.Now, lead.Seed), radius);
        target.MovementTargetPosition = halts ? AwayFromRoad(place) : place;
        target.MovementTargetDistance = Distance(target.MovementTargetPosition, position);
    }

    void ChooseFoe(const Lead& lead, const Vec3& position, const PlayerMobNpcComponent& member, NpcTargetComponent& target) {
        const std::optional<Vec3> attacker = FindAttacker(attackers_, position);
        target.ShootingTargetPosition = attacker.value_or(lead.Aim);
        if (!attacker && !lead.Shoots && member.IsShotFrom)
            target.ShootingTargetPosition = SweepOver(position, *member.IsShotFrom, SweepOfBand, lead.Now, member.SideIndex);
        target.ShootingTargetDistance = Distance(target.ShootingTargetPosition, position);
        target.ShootingRange = BulletRange;
        // The band fires on the way, but somebody who is left behind first catches up.
        const bool isLeftBehind = Distance(position, lead.Leader.Position) > LeftBehind + lead.Leader.Radius;
        target.HasShootingTarget = !isLeftBehind && (lead.Shoots || attacker || member.IsShotFrom);
        target.ShootsOnTheRun = true;
    }
};
SYSTEM(PlayerMobTargetSystem).In<LateSimulationGroup>().After<PlayerTargetSystem>();

}  // namespace city
