#include "city/core/Groups.h"
#include "city/npc/Components.h"
#include "city/npc/Foes.h"
#include "city/utility/CameraExtension.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct NpcInputSystem;

namespace {

struct Foe {
    Entity Self;
    Vec3 Position;
};

// It shoots at its foe, and walks up to it, but not into it.
NpcTargetComponent Attack(const Vec3& from, const Vec3& foe) {
    constexpr float Berth = 1, ShortestWalk = 1;
    const Vec3 next = foe - NormalizedSafe(foe - from) * Berth;
    const float way = Distance(from, next);
    return {.HasMovementTarget = way >= ShortestWalk,
            .MovementTargetPosition = next,
            .MovementTargetDistance = way,
            .ShootingTargetPosition = foe,
            .ShootingTargetDistance = Distance(from, foe),
            .HasShootingTarget = true};
}

}  // namespace

// Who fights the player goes for the nearest of the player's side.
struct EnemyNpcTargetSystem : System {
    Query<const LocalToWorld, EnemyNpcTargetComponent, NpcTargetComponent, On<EnemyNpcTag, EnemyNpcCombatStateTag>> enemies_{
        Required};
    FoesOfPolice<const LocalToWorld> foes_;
    std::vector<Foe> found_;

    void OnUpdate() override {
        found_.clear();
        foes_.Each([&](Entity foe, const LocalToWorld& at) { found_.push_back({foe, at.Position}); });
        if (found_.empty()) return;
        enemies_.Parallel([&](const LocalToWorld& at, EnemyNpcTargetComponent& chosen, NpcTargetComponent& target) {
            const Foe& nearest = *std::ranges::min_element(
                found_, {}, [&](const Foe& foe) { return DistanceSquared(foe.Position, at.Position); });
            chosen.Target = nearest.Self;
            target = Attack(at.Position, nearest.Position);
        });
    }
};
SYSTEM(EnemyNpcTargetSystem).In<SimulationGroup>().Before<NpcInputSystem>();

}  // namespace city
