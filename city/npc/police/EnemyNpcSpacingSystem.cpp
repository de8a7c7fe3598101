#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/npc/Components.h"
#include "city/npc/Steering.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

#include <algorithm>
#include <deque>
#include <ranges>

namespace city {

struct NpcInputSystem;

namespace {

// A post beside a standing car can block the way round it, and a foe may stand where no path leads. Whoever gets nowhere, and
// can't shoot from there, walks off for a moment: each time to another side.
void LeaveDeadEnd(const Vec3& place, float now, EnemyNpcTargetComponent& hunt, InputComponent& input) {
    constexpr float Progress = 1, Patience = 2, DetourSeconds = 1.2f;
    const float standing = now - hunt.PlaceTime;
    const bool isOnDetour = standing > Patience;
    if (input.ShootDirection != Zero || standing > Patience + DetourSeconds ||
        (!isOnDetour && Distance(place, hunt.Place) > Progress)) {
        hunt.Place = place;
        hunt.PlaceTime = now;
        if (isOnDetour) ++hunt.Detours;
    } else if (isOnDetour) {
        const Vec3 aside = AngleAxis(75 * static_cast<float>(hunt.Detours), Up) * Forward;
        input.MovingInput = {aside.x, aside.z};
    }
}

}  // namespace

// Officers in a fight keep some steps from each other, from their foe, and from those who have fallen. Without that, all would
// run to one place, and fall into one heap.
struct EnemyNpcSpacingSystem : System {
    Query<const LocalToWorld, const NpcTargetComponent, InputComponent, EnemyNpcTargetComponent,
          On<EnemyNpcCombatStateTag, AliveTag>, Absent<NpcCustomDestinationComponent>>
        fighters_{Required};
    Query<const LocalToWorld, On<EnemyNpcTargetComponent>, Off<AliveTag>> dead_;
    std::deque<std::pair<Entity, Vec3>> fallen_;  // the body stays for longer than its entity
    std::vector<Vec3> places_;

    void RememberFallen() {
        constexpr size_t Most = 16;
        dead_.Each([&](Entity one, const LocalToWorld& at) {
            if (std::ranges::find(fallen_, one, &std::pair<Entity, Vec3>::first) == fallen_.end())
                fallen_.emplace_back(one, at.Position);
        });
        while (fallen_.size() > Most) fallen_.pop_front();
    }

    void OnUpdate() override {
        RememberFallen();
        places_.clear();
        fighters_.Each([&](const LocalToWorld& at, const NpcTargetComponent&, const InputComponent&,
                           const EnemyNpcTargetComponent&) { places_.push_back(at.Position); });
        const auto now = static_cast<float>(Time().Elapsed);
        fighters_.Parallel([&](const LocalToWorld& at, const NpcTargetComponent& target, InputComponent& input,
                               EnemyNpcTargetComponent& hunt) {
            constexpr float WorthAStep = 0.15f, LengthOfBody = 1.8f;
            LeaveDeadEnd(at.Position, now, hunt, input);
            Vec3 push = StepApart(target.ShootingTargetPosition, at.Position);
            for (const Vec3& other : places_) push += StepApart(other, at.Position);
            for (const Vec3& body : fallen_ | std::views::values) push += StepApart(body, at.Position, LengthOfBody);
            if (LengthSquared(push) < WorthAStep * WorthAStep) return;
            const Vec3 way = Vec3(input.MovingInput.x, 0, input.MovingInput.y) + push, step = way / std::max(1.0f, Length(way));
            input.MovingInput = {step.x, step.z};
        });
    }
};
SYSTEM(EnemyNpcSpacingSystem).In<SimulationGroup>().After<NpcInputSystem>();

}  // namespace city
