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
constexpr float Standing = 3;  // m/s: of a leader whom somebody on foot can reach

}  // namespace

// Who has lost the player comes round a corner once that stands still: those who found no seat in the car, and the police of a
// fight, who could never be beaten else.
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
        leaders_.Each([&](const LocalToWorld& leader, const VelocityComponent* velocity) {
            if (velocity && Length(velocity->Value) >= Standing) return;
            BringBack(band_, leader.Position, OfBand);
            BringBack(police_, leader.Position, OfPolice);
        });
    }

    static void BringBack(auto& followers, const Vec3& leader, const CatchUp& rule) {
        followers.Each([&](LocalTransform& at, LocalToWorld& shown, BodyVelocity& velocity, NavAgentComponent& agent,
                           NavAgentSteeringComponent& steering) {
            if (Distance(at.Position, leader) < rule.LostFrom || IsSeen(at.Position)) return;
            const std::optional<Vec3> place = FindPlaceOutOfSight(leader, at.Position, rule.ComesFrom);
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
