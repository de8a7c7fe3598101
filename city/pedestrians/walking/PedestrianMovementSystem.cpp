#include "city/core/CullComponents.h"
#include "city/core/Faces.h"
#include "city/core/Groups.h"
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/pedestrians/Configs.h"
#include "city/pedestrians/walking/PassingTrains.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/navigation/Components.h"

namespace city {

struct PedestrianStateSystem;

namespace {

// The share of the remaining turn that a second makes. People who are about to pass their aim turn faster, or they would circle
// it; and so do runners, or their curve would lead through a wall.
float TurnRate(const PedestrianMovementSettings& movement, const LocalTransform& at, const Vec3& direction,
               float destinationDistanceSQ) {
    constexpr float RotationSpeedMultiplier = 2.5f, SideTargetDirectionDot = 0.2f;
    const bool isNear = destinationDistanceSQ < movement.CurrentMovementSpeedSQ * 0.5f;
    const bool passes = isNear && std::abs(Dot(direction, at.Forward())) <= SideTargetDirectionDot;
    const bool runs = movement.CurrentMovementSpeed > movement.WalkingValue;
    return movement.RotationSpeed * (passes ? RotationSpeedMultiplier : 1) *
           (runs ? movement.CurrentMovementSpeed / movement.WalkingValue : 1);
}

// Who has stood before a wall turns round before walking off, or the curve would lead through it.
float ShareOfStep(const LocalTransform& at, const Vec3& direction) {
    return std::clamp(Dot(at.Forward(), NormalizedSafe(Flat(direction))), 0.0f, 1.0f);
}

// On a path round a car a curve could touch it: one goes straight for the corner, wherever one faces.
Vec3 StepToCorner(const Vec3& position, const Vec3& corner, const Vec3& direction, float step) {
    constexpr float MinDistanceToTargetForNavAgent = 0.12f;
    const float distance = Length(Flat(corner - position));
    if (distance <= MinDistanceToTargetForNavAgent || distance < step) return corner;
    return position + direction * Vec3(1, 2, 1) * step;
}

}  // namespace

// Turns everybody towards their aim and lets them walk where they face, once a frame.
struct PedestrianMovementSystem : System {
    Query<LocalTransform, const PedestrianMovementSettings, const DestinationComponent, const DestinationDistanceComponent,
          const NavAgentSteeringComponent, Maybe<const InViewOfCameraTag>, On<AliveTag>, NotOn<HasCollisionTag>,
          Absent<CustomMovementTag>, Absent<CustomLocomotionTag>>
        people_{Required};
    Setting<PedestrianSettingsReference> settings_;
    MaybeSetting<CityLayoutReference> layout_;
    PassingTrains trains_;

    void OnUpdate() override {
        trains_.Find();
        const float seconds = Time().Delta;
        const bool smoothInView = settings_->LerpRotation, smoothElsewhere = smoothInView && !settings_->LerpRotationInView;
        people_.Parallel([&](Entity person, LocalTransform& at, const PedestrianMovementSettings& movement,
                             const DestinationComponent& destination, const DestinationDistanceComponent& distance,
                             const NavAgentSteeringComponent& steering, const InViewOfCameraTag* inView) {
            const bool followsPath = steering.HasSteeringTarget() && Entities().Has<EnabledNavigationTag>(person) &&
                                     !Entities().IsOn<NavPathFailedTag>(person);
            const Vec3 target = followsPath ? steering.SteeringTargetValue : destination.Value;
            const Vec3 direction = NormalizedSafe(target - at.Position);

            if (!Faces(at, Flat(direction))) {
                const Quat wanted = LookRotation(Flat(direction));
                const bool isSmooth = inView ? smoothInView : smoothElsewhere;
                const float rate = TurnRate(movement, at, direction, distance.DestinationDistanceSQ);
                // A long frame must not turn anybody past their aim.
                at.Rotation = isSmooth ? Slerp(at.Rotation, wanted, std::min(rate * seconds, 1.0f)) : wanted;
            }

            const float step = movement.CurrentMovementSpeed * seconds;
            if (step <= 0 || trains_.Bar(at.Position, target)) return;
            if (followsPath) at.Position = StepToCorner(at.Position, target, direction, step);
            else at.Position += (at.Forward() + Up * direction.y) * (step * ShareOfStep(at, direction));
            if (layout_) at.Position.y = layout_->HeightUnder(at.Position);  // the straight way to a node may leave the ground
        });
    }
};
SYSTEM(PedestrianMovementSystem).In<PreEarlyJobGroup>().After<PedestrianStateSystem>();

}  // namespace city
