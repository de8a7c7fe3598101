#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/npc/Steering.h"
#include "city/pedestrians/Configs.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/navigation/Navigation.h"

namespace city {

struct BandDodgeSystem;
struct EnemyNpcSpacingSystem;

namespace {

// Straight away from it, or as near to that as no wall is in the way.
Vec3 WayOut(const Vec3& place, const Vec3& fire) {
    constexpr float Steps = 4, Detour = 0.5f;  // metres
    const Vec3 away = NormalizedSafe(Flat(place - fire)), ahead = (away == Zero ? Forward : away) * Steps;
    for (const float turn : {0.0f, 40.0f, -40.0f, 80.0f, -80.0f}) {
        const Vec3 end = place + AngleAxis(turn, Up) * ahead;
        const NavPath path = Navigation::Plan(place, end);
        if (path.Corners.size() == 1 && Distance(Flat(path.Corners[0]), Flat(end)) < Detour) return end;
    }
    return place + ahead;
}

}  // namespace

// Whoever stands beside a car that is about to burst runs, whatever he was doing, and doesn't come back before it has burst.
struct BurstingCarSystem : System {
    Query<const CarFuseComponent, const LocalToWorld> cars_{Required};
    Query<const LocalToWorld, const CircleColliderComponent, InputComponent, Maybe<NpcCustomDestinationComponent>,
          On<NpcTag, AliveTag>, Absent<PlayerTag>>
        characters_{Required};
    Setting<NavAgentConfigReference> config_;
    Singleton<CarHashMap> grid_;

    void OnUpdate() override {
        constexpr float Margin = 2;  // metres, so that nobody walks to and fro
        cars_.Each([&](Entity car, const CarFuseComponent&, const LocalToWorld& fire) {
            characters_.Each([&](const LocalToWorld& at, const CircleColliderComponent& collider, InputComponent& input,
                                 NpcCustomDestinationComponent* order) {
                const float distance = DistanceToBlast(Entities(), car, at.Position);
                const Vec3 way(input.MovingInput.x, 0, input.MovingInput.y);
                if (distance < ClearOfBlast) {
                    const Vec3 aim = WayOut(at.Position, fire.Position);
                    input = {.MovingInput = InputRoundCars(*grid_->Cars, *config_, at.Position, aim, collider.Radius)};
                    if (order) order->HasArrived = false;
                } else if (distance < ClearOfBlast + Margin && Dot(way, fire.Position - at.Position) > 0) {
                    input.MovingInput = {};
                }
            });
        });
    }
};
SYSTEM(BurstingCarSystem).In<SimulationGroup>().After<BandDodgeSystem>().After<EnemyNpcSpacingSystem>();

}  // namespace city
