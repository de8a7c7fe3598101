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
#include "city/player/band/Formation.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/navigation/Navigation.h"

namespace city {

struct PlayerTargetSystem;

namespace {

constexpr float NearestPlace = 1, FarthestPlace = 1.9f;     // metres from the leader
constexpr float LeaderStays = 0.2f;                         // who moves less far is not followed
constexpr float AngleBetweenPlaces = 40, AngleSpread = 15;  // radians: the places lie all around
constexpr float SecondsBetweenDraws = 2;
constexpr float FarthestInAFight = 7, LeftBehind = 12;  // metres from the leader
constexpr float WaitsWithin = 10, Walking = 1;          // metres from a car, and its m/s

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

std::optional<Vec3> FindAttacker(Attackers& attackers, const Vec3& from) {
    std::optional<Vec3> found;
    float nearest = 5;  // metres
    attackers.Each([&](const LocalToWorld& at) {
        const float distance = Distance(at.Position, from);
        if (distance < nearest) nearest = distance, found = at.Position;
    });
    return found;
}

std::optional<Vec3> FindShooter(Shooters& shooters, const Vec3& from) {
    std::optional<Vec3> found;
    float nearest = 15;  // metres
    const auto look = [&](const LocalToWorld& at) {
        const float distance = Distance(at.Position, from);
        if (distance < nearest) nearest = distance, found = at.Position;
    };
    shooters.OnFoot.Each([&](const LocalToWorld& at, const InputComponent& input) {
        if (input.ShootDirection != Zero) look(at);
    });
    shooters.InCars.Each(look);
    return found;
}

// Whoever has found no seat in the car, and would stand in the road.
static void WaitOnPavement(const Vec3& place, NpcTargetComponent& target) {
    constexpr float Farthest = 8, BeyondKerb = 1.5f, OnPavement = 0.1f;  // metres
    const auto kerb = Navigation::NearestPoint(place, Farthest, {.Areas = AllNavAreas & ~MaskOf(NavArea::Road)});
    if (!kerb) return;
    const Vec3 way = Flat(*kerb - place);
    target.HasMovementTarget = Length(way) > OnPavement;
    target.MovementTargetPosition = *kerb + NormalizedSafe(way) * BeyondKerb;
    target.MovementTargetDistance = Distance(target.MovementTargetPosition, place);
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

    void OnUpdate() override {
        if (players_.Count() != 1) return;
        const Entity player = players_.Single();
        const auto* car = Entities().TryGet<const BoundsComponent>(player);
        const BandLeader leader{Entities().Get<LocalToWorld>(player).Position, car ? Length(Flat(car->Size)) / 2 : 0};
        const auto* velocity = Entities().TryGet<const VelocityComponent>(player);
        const bool isParked = car && velocity && Length(Flat(velocity->Value)) < Walking;
        const auto* input = Entities().TryGet<const InputComponent>(player);  // none for one that the scene brings
        const bool shoots = input && input->ShootInput != Zero;
        const std::vector<Entity> crossHairs = crossHairs_.Snapshot();
        const Vec3 aim =
            OnGround(crossHairs.empty() ? leader.Position : Entities().Get<LocalToWorld>(crossHairs.front()).Position);
        const float now = static_cast<float>(Time().Elapsed);
        const uint32_t seed = SharedRandom().NextUInt();
        band_.Each([&](const LocalTransform& at, const CircleColliderComponent& collider, NpcTargetComponent& target,
                       PlayerMobNpcComponent& member) {
            member.IsShotFrom = FindShooter(shooters_, at.Position);
            const float farthest = member.IsShotFrom ? FarthestInAFight : FarthestPlace;
            target.HasMovementTarget = Distance(member.PreviousPlayerPosition, leader.Position) > LeaderStays ||
                                       Length(Flat(at.Position - leader.Position)) > farthest + leader.Radius;
            if (target.HasMovementTarget) {
                target.MovementTargetPosition = UpToCars(
                    *cars_->Cars, leader.Position, FormationPoint(member, at.Position, leader, now, seed), collider.Radius);
                target.MovementTargetDistance = Distance(target.MovementTargetPosition, at.Position);
            }
            if (isParked && !member.IsShotFrom && Distance(at.Position, leader.Position) < WaitsWithin)
                WaitOnPavement(at.Position, target);
            const std::optional<Vec3> attacker = FindAttacker(attackers_, at.Position);
            target.ShootingTargetPosition = attacker.value_or(aim);
            if (!attacker && !shoots && member.IsShotFrom)
                target.ShootingTargetPosition = SweepOver(at.Position, *member.IsShotFrom, SweepOfBand, now, member.SideIndex);
            target.ShootingTargetDistance = Distance(target.ShootingTargetPosition, at.Position);
            target.ShootingRange = BulletRange;
            // Who goes along with the leader fires on the way, and first catches up if that is far.
            const bool isLeftBehind = Distance(at.Position, leader.Position) > LeftBehind + leader.Radius;
            target.HasShootingTarget = !isLeftBehind && (shoots || attacker || member.IsShotFrom);
            target.ShootsOnTheRun = true;
        });
    }
};
SYSTEM(PlayerMobTargetSystem).In<LateSimulationGroup>().After<PlayerTargetSystem>();

}  // namespace city
