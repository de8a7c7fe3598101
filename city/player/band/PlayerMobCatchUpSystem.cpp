#include "city/core/Components.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/pedestrians/Components.h"
#include "city/player/Components.h"
#include "city/player/band/PlaceOutOfSight.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/Components.h"

namespace city {

struct PlayerMobTargetSystem;

namespace {

// Metres from the leader.
struct CatchUp {
    float LostFrom;  // farther away nobody finds the way any more
    float ComesFrom;
};
// Officers set out from farther off. The screen says how far the nearest is, and nobody runs 50 m in a second.
constexpr CatchUp OfBand{.LostFrom = 45, .ComesFrom = 20}, OfPolice{.LostFrom = 65, .ComesFrom = 40};
constexpr float Standing = 3;  // m/s: whoever is faster runs, or can't be reached on foot

}  // namespace

// Who has lost the player comes round a corner once that stands still or walks: those who found no seat in the car, and the
// police of a fight, who could never be beaten else. A runner meets the police ahead, since he is faster than they are.
struct PlayerMobCatchUpSystem : System {
    Query<On<PlayerTag>, const LocalToWorld, Maybe<const VelocityComponent>> leaders_{Required};
    template <typename Kind>
    using Followers = Query<LocalTransform, LocalToWorld, BodyVelocity, NavAgentComponent, NavAgentSteeringComponent,
                            On<AliveTag, Kind>, Absent<NpcCustomDestinationComponent>, Absent<NpcShouldEnterCarTag>>;
    Followers<PlayerMobNpcComponent> band_;
    Followers<EnemyNpcCombatStateTag> police_;
    double nextLook_ = 0;

    void OnUpdate() override {
        constexpr double SecondsBetweenLooks = 1;
        if (Time().Elapsed < nextLook_ || leaders_.Count() != 1) return;
        nextLook_ = Time().Elapsed + SecondsBetweenLooks;
        leaders_.Each([&](Entity self, const LocalToWorld& leader, const VelocityComponent* velocity) {
            const Vec3 way = velocity ? Flat(velocity->Value) : Zero;
            const bool isFast = Length(way) >= Standing;
            if (isFast && Entities().Has<CarTag>(self)) return;
            BringBack(band_, leader.Position, OfBand);
            BringBack(police_, leader.Position, OfPolice, isFast ? std::optional(way) : std::nullopt);
        });
    }

    // Without a way ahead they come from where they are.
    static void BringBack(auto& followers, const Vec3& leader, const CatchUp& rule, std::optional<Vec3> ahead = {}) {
        followers.Each([&](LocalTransform& at, LocalToWorld& shown, BodyVelocity& velocity, NavAgentComponent& agent,
                           NavAgentSteeringComponent& steering) {
            if (Distance(at.Position, leader) < rule.LostFrom || IsSeen(at.Position)) return;
            const std::optional<Vec3> place =
                FindPlaceOutOfSight(leader, ahead ? leader + *ahead : at.Position, rule.ComesFrom);
            if (!place) return;
            at.Position = shown.Position = *place;
            velocity = {};
            steering = {};
            agent = {.LastUpdateTimestamp = std::numeric_limits<float>::lowest()};  // it plans at once
        });
    }
};
SYSTEM(PlayerMobCatchUpSystem).In<LateSimulationGroup>().After<PlayerMobTargetSystem>();

}  // namespace city
