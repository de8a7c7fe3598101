#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/npc/Steering.h"
#include "city/pedestrians/Configs.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/PhysicsWorld.h"

namespace city {

struct BandDodgeSystem;
struct EnemyNpcSpacingSystem;

// Whoever stands beside a car that is about to burst runs, whatever he was doing, and doesn't come back before it has burst. So
// does one from a police car in flames, whose crew fires on until they go up with it.
struct BurstingCarSystem : System {
    Query<On<LocalToWorld>, Any<CarFuseComponent, CrewedCarTag>> cars_{Required};
    Query<const LocalToWorld, const CircleColliderComponent, InputComponent, Maybe<NpcCustomDestinationComponent>,
          On<NpcTag, AliveTag>, Absent<PlayerTag>>
        characters_{Required};
    Setting<NavAgentConfigReference> config_;
    Singleton<CarHashMap> grid_;
    std::vector<Entity> burning_;

    void OnUpdate() override {
        constexpr float Margin = 2;  // metres, so that nobody walks to and fro
        burning_.clear();
        cars_.Each([&](Entity car) {
            if (WillBurst(Entities(), car)) burning_.push_back(car);
        });
        if (burning_.empty()) return;
        characters_.Each([&](const LocalToWorld& at, const CircleColliderComponent& collider, InputComponent& input,
                             NpcCustomDestinationComponent* order) {
            const Vec3 way(input.MovingInput.x, 0, input.MovingInput.y);
            if (DangerAt(at.Position) > 0) {
                input = {.MovingInput =
                             InputRoundCars(*grid_->Cars, *config_, at.Position, WayOut(at.Position), collider.Radius)};
                if (order) order->HasArrived = false;
            } else if (DangerAt(at.Position + NormalizedSafe(way) * Margin) > 0) {
                input.MovingInput = {};
            }
        });
    }

    // How many metres are missing to a safe place, from all cars that burn.
    float DangerAt(const Vec3& place) {
        float danger = 0;
        for (const Entity car : burning_) danger += std::max(ClearOfBlast - DistanceToBlast(Entities(), car, place), 0.0f);
        return danger;
    }

    // To the safest place some steps away that no wall is before. Whoever stands between two cars runs out sideways.
    Vec3 WayOut(const Vec3& place) {
        constexpr float Steps = 4;  // metres
        struct Choice {
            float Danger;
            Vec3 End;
        };
        std::array<Choice, 16> choices;
        for (size_t i = 0; i < choices.size(); ++i) {
            const Vec3 end = place + AngleAxis(360 * static_cast<float>(i) / std::size(choices), Up) * Forward * Steps;
            choices[i] = {DangerAt(end), end};
        }
        std::ranges::stable_sort(choices, {}, &Choice::Danger);
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        const auto isOpen = [&](const Choice& choice) { return !LocalAvoidance::MeetsWall(physics, place, {choice.End}); };
        const auto open = std::ranges::find_if(choices, isOpen);
        return open != choices.end() ? open->End : choices[0].End;
    }
};
SYSTEM(BurstingCarSystem).In<SimulationGroup>().After<BandDodgeSystem>().After<EnemyNpcSpacingSystem>();

}  // namespace city
