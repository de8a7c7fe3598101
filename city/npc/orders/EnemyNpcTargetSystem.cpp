/*
 * Gives each officer in a fight a foe, a place to walk to and something to shoot at. Each update
 * first gathers the foes and the camera's view on one thread. Then the officers choose in
 * parallel, which works because they only read what was gathered and write their own components.
 * NpcInputSystem runs afterwards and turns the targets into steps and shots.
 */
#include "city/core/Components.h"
#include "city/core/Groups.h"
#include "city/npc/Components.h"
#include "city/npc/FairFire.h"
#include "city/npc/Foes.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"

namespace city {

struct NpcCustomTargetHandlerSystem;
struct NpcInputSystem;

namespace {

struct Foe {
    Entity Self;
    Vec3 Position;
    bool IsPlayer;  // the band has eyes of its own
    bool Runs;      // on foot
};

// It walks up to its foe, but not into it.
NpcTargetComponent Attack(const Vec3& from, const Vec3& foe, float range, bool mayShoot) {
    constexpr float Berth = 1, ShortestWalk = 1;
    // The goal lies a metre before the foe. From 10 m away the way is 9 m. From 1.5 m it is 0.5 m,
    // too short for a walk, so the officer stands.
    const Vec3 next = foe - NormalizedSafe(foe - from) * Berth;
    const float way = Distance(from, next);
    return {.HasMovementTarget = way >= ShortestWalk,
            .MovementTargetPosition = next,
            .MovementTargetDistance = way,
            .ShootingTargetPosition = foe,
            .ShootingTargetDistance = Distance(from, foe),
            .ShootingRange = range,
            .HasShootingTarget = mayShoot};
}

// An officer who stops to shoot at a runner never catches him. So they fire on the run, rest in turns, and seldom hit.
void FireOnTheRun(NpcTargetComponent& target, const Vec3& from, double now, int who) {
    constexpr float Farthest = 20, Sweep = 5;  // metres, degrees
    target.ShootsOnTheRun = true;
    target.ShootingRange = Farthest;
    // The sweep turns the aim about the officer and keeps its length, so ShootingTargetDistance
    // stays right.
    target.ShootingTargetPosition = SweepOver(from, target.ShootingTargetPosition, Sweep, now, who);
    const bool rests = IsTurnOf(who, now);
    // Replaces what Attack was told about shooting.
    target.HasShootingTarget = !rests;
}

}  // namespace

// Officers in a fight go for the nearest of the player and the band.
struct EnemyNpcTargetSystem : System {
    Query<const LocalToWorld, EnemyNpcTargetComponent, NpcTargetComponent, On<EnemyNpcTag, EnemyNpcCombatStateTag>> enemies_{
        Required};
    FoesOfPolice<const LocalToWorld, Maybe<const VelocityComponent>> foes_;
    std::vector<Foe> found_;
    Ref<SceneCamera> camera_;

    void OnUpdate() override {
        found_.clear();
        foes_.Each([&](Entity foe, const LocalToWorld& at, const VelocityComponent* velocity) {
            constexpr float Running = 2.5f;  // m/s
            // A car is fast too, but it is no runner.
            const bool runs = velocity && Length(Flat(velocity->Value)) > Running && !Entities().Has<CarTag>(foe);
            found_.push_back({foe, at.Position, Entities().Has<PlayerTag>(foe), runs});
        });
        // Without this, min_element below would give the end of an empty list, which must not be
        // read.
        if (found_.empty()) return;
        const std::optional<Camera> view = View();
        enemies_.Parallel(
            [&](Entity self, const LocalToWorld& at, EnemyNpcTargetComponent& chosen, NpcTargetComponent& target) {
                const Foe& nearest = *std::ranges::min_element(
                    found_, {}, [&](const Foe& foe) { return DistanceSquared(foe.Position, at.Position); });
                chosen.Target = nearest.Self;
                // Only shots at the player must be fair. Without a camera there is nothing to
                // judge by, and officers may shoot.
                const bool mayShoot = !view || !nearest.IsPlayer || IsFairFire(*view, at.Position, Time().Elapsed, self.Index);
                target = Attack(at.Position, nearest.Position, chosen.Range, mayShoot);
                // Within their usual range they stop and aim even at a runner. Beyond it they fire
                // on the run.
                if (nearest.Runs && target.ShootingTargetDistance > chosen.Range)
                    FireOnTheRun(target, at.Position, Time().Elapsed, static_cast<int>(self.Index));
            });
    }

    std::optional<Camera> View() {
        // Looked up once and kept. It is sought again while the reference is empty.
        if (!camera_)
            if (const Stage* stage = Stage::FindCurrent()) camera_ = SceneCamera::Main(*stage);
        return camera_ ? std::optional(camera_->View()) : std::nullopt;
    }
};
SYSTEM(EnemyNpcTargetSystem).In<SimulationGroup>().Before<NpcInputSystem>().After<NpcCustomTargetHandlerSystem>();

}  // namespace city
