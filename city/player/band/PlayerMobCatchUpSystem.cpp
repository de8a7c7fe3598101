#include "city/core/Components.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/pedestrians/Components.h"
#include "city/player/Components.h"
#include "city/player/PoliceSquad.h"
#include "city/player/band/PlaceOutOfSight.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/navigation/Navigation.h"
#include "engine/physics/Components.h"

#include <map>

namespace city {

struct PlayerMobTargetSystem;

namespace {

struct CatchUp {
    float LostFrom;   // metres from the leader: farther away nobody finds the way any more
    float ComesFrom;  // metres from the leader
    int AtATime;
};
// Officers set out from farther off, and one by one: a whole squad that is suddenly elsewhere would be noticed.
constexpr CatchUp OfBand{.LostFrom = 45, .ComesFrom = 20, .AtATime = 100},
    OfPolice{.LostFrom = 65, .ComesFrom = 40, .AtATime = 1};

// Followers need as long as if they had come by car. Else no player could get away from the police.
bool CanBeThere(float distance, double secondsSinceLost) {
    constexpr double InAndOut = 10;  // seconds until they sit in a car, and have got out of it
    constexpr float Speed = 12;      // m/s
    return secondsSinceLost >= InAndOut + distance / Speed;
}

// Somebody in a court near by, which no way leads out of, is lost as well, unless the leader only drives past.
bool IsLost(const Vec3& follower, const Vec3& leader, const CatchUp& rule, bool drivesOn) {
    const float distance = Distance(follower, leader);
    return distance >= rule.LostFrom ||
           (!drivesOn && distance >= rule.ComesFrom && Navigation::Plan(follower, leader).Status != NavPathStatus::Complete);
}

constexpr float Standing = 3;  // m/s: whoever is faster runs, or can't be reached on foot

}  // namespace

// The band and the police lose a player who drives off. Once he stands or walks they come round a corner: friends who found no
// seat in the car, and the officers of a fight, which could not be won without them. A runner is faster than officers, so they
// come from ahead of him.
struct PlayerMobCatchUpSystem : System {
    Query<On<PlayerTag>, const LocalToWorld, Maybe<const VelocityComponent>> leaders_{Required};
    template <typename Kind>
    using Followers = Query<LocalTransform, LocalToWorld, BodyVelocity, NavAgentComponent, NavAgentSteeringComponent,
                            On<AliveTag, Kind>, Absent<NpcCustomDestinationComponent>, Absent<NpcShouldEnterCarTag>>;
    Followers<PlayerMobNpcComponent> band_;
    Followers<EnemyNpcCombatStateTag> police_;
    double nextLook_ = 0;
    std::map<Entity, double> lostSince_;  // when each follower lost the leader

    void OnUpdate() override {
        constexpr double SecondsBetweenLooks = 0.5;
        if (Time().Elapsed < nextLook_ || leaders_.Count() != 1) return;
        nextLook_ = Time().Elapsed + SecondsBetweenLooks;
        leaders_.Each([&](Entity self, const LocalToWorld& leader, const VelocityComponent* velocity) {
            const Vec3 way = velocity ? Flat(velocity->Value) : Zero;
            const bool isFast = Length(way) >= Standing, drivesOn = isFast && Entities().Has<CarTag>(self);
            const std::map<Entity, double> lostBefore = std::exchange(lostSince_, {});
            BringBack(band_, leader.Position, OfBand, lostBefore, drivesOn);
            const std::optional<Vec3> ahead = isFast ? std::optional(way) : std::nullopt;
            if (BringBack(police_, leader.Position, OfPolice, lostBefore, drivesOn, ahead)) (*PoliceSquad::OnFoundAgain)();
        });
    }

    // Without `ahead`, followers come from the side on which they are. True: somebody came.
    bool BringBack(auto& followers, const Vec3& leader, const CatchUp& rule, const std::map<Entity, double>& lostBefore,
                   bool drivesOn, std::optional<Vec3> ahead = {}) {
        const double now = Time().Elapsed;
        int came = 0;
        followers.Each([&](Entity self, LocalTransform& at, LocalToWorld& shown, BodyVelocity& velocity,
                           NavAgentComponent& agent, NavAgentSteeringComponent& steering) {
            if (IsPersonSeen(at.Position) || !IsLost(at.Position, leader, rule, drivesOn)) return;
            const auto known = lostBefore.find(self);
            const double since = lostSince_[self] = known != lostBefore.end() ? known->second : now;
            if (drivesOn || came == rule.AtATime || !CanBeThere(Distance(at.Position, leader), now - since)) return;
            const std::optional<Vec3> place =
                FindPlaceOutOfSight(leader, ahead ? leader + *ahead : at.Position, rule.ComesFrom);
            if (!place) return;
            at.Position = shown.Position = *place;
            velocity = {};
            steering = {};
            agent = {.LastUpdateTimestamp = std::numeric_limits<float>::lowest()};  // it plans at once
            lostSince_.erase(self);
            ++came;
        });
        return came > 0;
    }
};
SYSTEM(PlayerMobCatchUpSystem).In<LateSimulationGroup>().After<PlayerMobTargetSystem>();

}  // namespace city
