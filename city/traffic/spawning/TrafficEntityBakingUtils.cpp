#include "city/traffic/spawning/TrafficEntityBakingUtils.h"

#include "city/core/Health.h"
#include "city/traffic/Configs.h"

namespace city::TrafficEntityBakingUtils {

namespace {

template <typename... Tags>
void AddSwitchedOff(EntityManager& entities, Entity car) {
    ((entities.Add<Tags>(car), entities.Switch<Tags>(car, false)), ...);
}

template <typename... Ts>
void Choose(EntityManager& entities, Entity car, bool wanted) {
    (wanted ? (entities.Add<Ts>(car), ...) : (entities.Remove<Ts>(car), ...));
}

}  // namespace

void AddTrafficComponents(EntityManager& entities, Entity car, TrafficGroupType group) {
    entities.Add(car,
                 ComponentSet::Of<TrafficTag, TrafficDefaultTag, HasDriverTag, CarEngineStartedTag, TrafficSettingsComponent,
                                  TrafficPathComponent, TrafficDestinationComponent, TrafficStateComponent,
                                  TrafficLightDataComponent, TrafficWayAheadComponent, TrafficObstacleComponent,
                                  TrafficApproachDataComponent, TrafficMovementComponent, TrafficRotationSpeedComponent,
                                  TrafficTargetDirectionComponent, SpeedComponent, VehicleInputReader>());
    entities.Add(car, TrafficTypeComponent{group});
    AddSwitchedOff<TrafficIdleTag, TrafficAchievedTag, TrafficSwitchTargetNodeRequestTag, TrafficNextTrafficNodeRequestTag,
                   TrafficEnteringTriggerNodeTag, TrafficEnteredTriggerNodeTag, TrafficBackwardMovementTag,
                   TrafficCustomMovementTag>(entities, car);
}

void Bake(EntityManager& entities, Entity car) {
    const TrafficSettingsConfigBlob& driving = *entities.Single<TrafficSettingsConfigBlobReference>().Reference;
    const TrafficGeneralSettingsData& features = *entities.Single<TrafficGeneralSettingsReference>().Config;
    const bool isWagon = entities.Has<TrafficWagonComponent>(car);

    TrafficSettingsComponent& settings = entities.Edit<TrafficSettingsComponent>(car);
    settings.MaxSpeed = driving.MaxSpeed;
    settings.Acceleration = driving.Acceleration;
    settings.BackwardAcceleration = driving.BackwardAcceleration;
    settings.BrakePower = driving.BrakePower;
    settings.MaxSteerAngle = driving.MaxSteerAngle;
    settings.MaxSteerDirectionAngle = driving.MaxSteerDirectionAngle;
    settings.SteeringDamping = driving.SteeringDamping;
    settings.AdditionalSettings =
        driving.HasRotationLerp ? TrafficAdditionalSettings::HasRotationLerp : TrafficAdditionalSettings::None;

    // Wagons go where they are pulled. Cars that may not change lanes freely still do so on order.
    Choose<TrafficChangeLaneComponent, TrafficChangingLaneEventTag>(entities, car, !isWagon);
    if (!isWagon) entities.Switch<TrafficChangingLaneEventTag>(car, false);
    Choose<TrafficStuckInfoComponent>(entities, car, features.AntiStuckSupport && !isWagon);
    Choose<TrafficAvoidanceComponent>(entities, car, features.AvoidanceSupport && !isWagon);

    if (entities.Has<HealthComponent>(car)) {
        if (entities.Single<CommonGeneralSettingsReference>().Config->HealthSupport)
            entities.Set(car, HealthComponent(driving.HealthCount));
        else entities.Remove<HealthComponent>(car);
    }
}

}  // namespace city::TrafficEntityBakingUtils
