#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/pedestrians/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct ReactionCollisionSystem;

// Whoever steps aside keeps facing the same way.
static AnimationState StepTowards(const LocalTransform& at, const Vec3& way) {
    const float ahead = Dot(way, at.Forward()), aside = Dot(way, at.Right());
    if (std::abs(aside) > std::abs(ahead)) return aside < 0 ? AnimationState::WalkingLeft : AnimationState::WalkingRight;
    return ahead < 0 ? AnimationState::WalkingBack : AnimationState::Walking;
}

// Whoever wants to walk or run, but is held by a car, a wall or a crowd, is seen standing. Whoever stands, but steps aside to
// let a player through, is seen walking to that side.
struct PaceSystem : System {
    Query<const LocalTransform, const PedestrianMovementSettings, PaceComponent, Touch<MovementStateChangedEventTag>,
          On<AliveTag, InViewOfCameraTag>>
        seen_{Required};

    void OnUpdate() override {
        constexpr float Rate = 6;                             // the share of a change of pace that a second shows
        constexpr float HeldBelow = 0.25f, FreeAbove = 0.4f;  // of the speed that it wants
        constexpr float SlowestStep = 0.3f;                   // m/s; slower ones are a shift of weight
        const float seconds = Time().Delta;
        if (seconds <= 0) return;
        seen_.Parallel([&](const LocalTransform& at, const PedestrianMovementSettings& movement, PaceComponent& pace,
                           Touch<MovementStateChangedEventTag> changed) {
            const float wanted = movement.CurrentMovementSpeed;
            const Vec3 way = at.Position - std::exchange(pace.Place, at.Position);
            const float covered = Length(way) / seconds, speed = std::min(covered, wanted);
            // Whoever sets off has got on so far.
            pace.Speed = wanted == 0 ? INFINITY : Lerp(std::min(pace.Speed, wanted), speed, std::min(Rate * seconds, 1.0f));
            const bool isHeld = wanted > 0 && pace.Speed < wanted * (pace.IsHeld ? FreeAbove : HeldBelow);
            const AnimationState step =
                movement.Aside != Zero && covered > SlowestStep ? StepTowards(at, way) : AnimationState::Default;
            if (isHeld == pace.IsHeld && step == pace.Step) return;
            pace.IsHeld = isHeld, pace.Step = step;
            changed.Switch(true);
        });
    }
};
SYSTEM(PaceSystem).In<SimulationGroup>().After<ReactionCollisionSystem>();

}  // namespace city
