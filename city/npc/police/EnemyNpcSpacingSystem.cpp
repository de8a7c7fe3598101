#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/npc/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct NpcInputSystem;

// Who fights keeps an arm's length from the others, whom it would else meet at the one place that all run to.
struct EnemyNpcSpacingSystem : System {
    Query<const LocalToWorld, InputComponent, On<EnemyNpcCombatStateTag, AliveTag>> fighters_{Required};
    std::vector<Vec3> places_;

    void OnUpdate() override {
        places_.clear();
        fighters_.Each([&](const LocalToWorld& at, const InputComponent&) { places_.push_back(at.Position); });
        fighters_.Parallel([&](const LocalToWorld& at, InputComponent& input) {
            constexpr float WorthAStep = 0.15f;
            const Vec3 push = AwayFromOthers(at.Position);
            if (LengthSquared(push) < WorthAStep * WorthAStep) return;
            const Vec3 way = Vec3(input.MovingInput.x, 0, input.MovingInput.y) + push, step = way / std::max(1.0f, Length(way));
            input.MovingInput = {step.x, step.z};
        });
    }

    Vec3 AwayFromOthers(const Vec3& place) const {
        constexpr float Room = 1.6f;  // metres
        Vec3 push = Zero;
        for (const Vec3& other : places_) {
            const Vec3 way = Flat(place - other);
            const float distance = Length(way);
            if (distance > 0 && distance < Room) push += way * (1 / distance - 1 / Room);
        }
        return push;
    }
};
SYSTEM(EnemyNpcSpacingSystem).In<SimulationGroup>().After<NpcInputSystem>();

}  // namespace city
