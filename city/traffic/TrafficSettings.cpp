/*
 * Describes the traffic settings for the editor and turns them into the records that are put on
 * the settings entity. ConvertInternal takes the two configs, or defaults where one is not set,
 * and adjusts the type of the cars to what the scene can simulate. At run time ChangeDensity
 * alters the spawner config and calls UpdateConfig, while ClearCars only removes cars. Both work
 * on the default world, which therefore has to exist.
 */
#include "city/traffic/TrafficSettings.h"

#include "city/core/BlobCurveUtils.h"
#include "city/core/EntityPools.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

// The keys are not always the names of the members: "maxCarSpeed" stands for MaxSpeed,
// "brakingInputRate" for BrakingRate.
ASSET(TrafficCarSettingsConfig) {
    using T = TrafficCarSettingsConfig;
    field("entityType", &T::EntityType).Help("What moves the cars");
    field("detectObstacleMode", &T::DetectObstacleMode)
        .Help("How cars find what is in their way. With RaycastOnly they see only what is ahead, and touch where ways meet");
    field("detectNpcMode", &T::DetectNpcMode).Help("How cars find pedestrians. With Disabled they run them over");
    field("simplePhysicsType", &T::SimplePhysicsType)
        .Help("CarInput: cars are driven by their wheels; FollowTarget: they point where they go");
    field("defaultLaneSpeed", &T::DefaultLaneSpeed)
        .In(Measure::KmPerHour)
        .Range(0, 300)
        .Help("On lanes without a limit. At 0 cars stand there");
    field("maxCarSpeed", &T::MaxSpeed).In(Measure::KmPerHour).Range(0, 130).Help("At 0 nobody drives");
    field("acceleration", &T::Acceleration).Range(0, 40).Unit("m/s²").Help("At 0 nobody starts");
    field("backwardAcceleration", &T::BackwardAcceleration).Range(0, 40).Unit("m/s²");
    field("brakePower", &T::BrakePower).Range(0, 200).Unit("m/s²").Help("At 0 nobody can stop, at red either");
    field("brakingInputRate", &T::BrakingRate).Range(0, 0.9).Help("How hard a car brakes that is faster than its limit");
    field("maxSteerAngle", &T::MaxSteerAngle).In(Measure::Degrees).Range(0, 90).Help("Of the wheels");
    field("maxSteerDirectionAngle", &T::MaxSteerDirectionAngle)
        .In(Measure::Degrees)
        .Range(10, 40)
        .Help("Between a car's front and its target, from where on it steers with all its might");
    field("steeringDamping", &T::SteeringDamping).Range(0, 5).Help("How fast the wheels turn; from 1 on they follow at once");
    field("useSteeringDamping", &T::UseSteeringDamping).Help("For sprung cars too, whose wheels take their time anyway");
    field("healthCount", &T::HealthCount).Range(0, 1000).Help("Hit points of a car");
    field("cullPhysics", &T::CullPhysics).Help("Cars out of sight go without physics");
    field("cullWheels", &T::CullWheels).Help("The wheels of cars out of sight don't turn");
    field("hasNavObstacle", &T::HasNavMeshObstacle).Help("Planned paths lead round cars");
    field("hasRotationLerp", &T::HasRotationLerp).Help("Cars turn at rotationSpeed; if not, their tail follows them");
    // ShowIf refers to the key of another field, so renaming "hasRotationLerp" means changing it
    // here and at the curve as well.
    field("rotationSpeed", &T::rotationSpeed).Range(0, 20).ShowIf("hasRotationLerp").Help("At 0 no car ever turns");
    field("rotationSpeedCurve", &T::rotationSpeedCurve)
        .ShowIf("hasRotationLerp")
        .Help("Multiplies it, by the share of the greatest speed");
}

ASSET(TrafficCarSpawnerConfig) {
    using T = TrafficCarSpawnerConfig;
    field("preferableCount", &T::PreferableCount).Range(0, 20000).Help("How many cars the city keeps");
    field("maxCarsPerNode", &T::MaxCarsPerNode)
        .Range(0, 100)
        .Help("... but never more than this for each node where cars may appear; 0: no matter");
    field("maxSpawnCountByIteration", &T::MaxSpawnCountByIteration).Range(0, 500).Help("How many may appear at a time");
    field("maxParkingCarsCount", &T::MaxParkingCarsCount).Range(0, 200);
    field("minSpawnDelay", &T::MinSpawnDelay).Range(0, 200).Unit("s").Help("Shortest time until more appear");
    field("maxSpawnDelay", &T::MaxSpawnDelay).Range(0, 200).Unit("s").Help("Longest time until more appear");
    field("minSpawnCarDistance", &T::MinSpawnCarDistance).Range(0, 20).Unit("m").Help("From its ends to those of other cars");
}

COMPONENT(TrafficSettings) {
    // Both may be left empty. ConvertInternal then uses defaults, but ChangeDensity does nothing
    // without a spawner config.
    field("trafficCarSpawnerConfig", &TrafficSettings::trafficCarSpawnerConfig);
    field("trafficCarSettingsConfig", &TrafficSettings::trafficCarSettingsConfig);
    field.Inject<&TrafficSettings::Construct>();
}

EntityType TrafficSettings::EntityTypeInForce(EntityType wanted, const GeneralSettingDataCore& world) {
    // Asked first, so it outweighs the physics setting: without PellowSimulation the result is
    // HybridEntityScenePhysics, whatever was wanted. The wanted type holds only if both are on.
    if (!world.PellowSimulation()) return EntityType::HybridEntityScenePhysics;
    return world.PellowPhysics() ? wanted : EntityType::PureEntityNoPhysics;
}

void TrafficSettings::ConvertInternal(EntityManager& entities, Entity entity) {
    constexpr int CurveSteps = 200;
    // Has to live as long as `cars`, which may refer to it until the last record is made.
    const TrafficCarSettingsConfig defaultCars;
    const TrafficCarSettingsConfig& cars = trafficCarSettingsConfig ? *trafficCarSettingsConfig : defaultCars;

    // A copy, so that the type in force doesn't get into the config, which other scenes may use
    // with their own physics.
    TrafficCommonSettingsConfigBlob common = cars;
    // Without general settings the type stays as configured.
    if (generalSettings_) common.EntityType = EntityTypeInForce(cars.EntityType, *generalSettings_);
    // Reports only a loss of physics. A change to HybridEntityScenePhysics goes unmentioned, as
    // does a config that asks for no physics anyway.
    if (common.EntityType != cars.EntityType && common.EntityType == EntityType::PureEntityNoPhysics) {
        Log::Information("TrafficSettings. Cars of type {} need physics that this scene does not have: they go without",
                         static_cast<int>(cars.EntityType));
    }

    entities.Add(entity, TrafficCommonSettingsConfigBlobReference{MakeRecord(common)});
    // Made from the config and not from `common`: the adjusted type is only in the record above.
    entities.Add(entity, TrafficSettingsConfigBlobReference{MakeRecord<TrafficSettingsConfigBlob>(cars)});
    entities.Add(entity, TrafficSpawnerConfigBlobReference{MakeRecord<TrafficSpawnerConfigBlob>(
                             trafficCarSpawnerConfig ? *trafficCarSpawnerConfig : TrafficSpawnerConfigBlob())});
    // The curve is sampled into a table, so readers of the record need no curve object. CurveSteps
    // sets how fine it is.
    entities.Add(entity, RotationCurveReference{MakeRecord(CurveData{
                             .RotationSpeed = cars.rotationSpeed,
                             .Values = BlobCurveUtils::GenerateCurveArray(cars.rotationSpeedCurve, CurveSteps),
                         })});
}

void TrafficSettings::ChangeDensity(int count, bool destroyOnReduce) {
    // Without a config there is no count to change, and no car is removed either.
    if (!trafficCarSpawnerConfig) return;
    // Writes to the config itself, so whoever shares it gets the new count too.
    trafficCarSpawnerConfig->PreferableCount = count;
    UpdateConfig();
    if (!destroyOnReduce) return;
    EntityManager& entities = World::Default().Entities();
    // Cars whose PooledEventTag is on are not counted. The snapshot is complete before any car is
    // destroyed, so removing them doesn't disturb the query.
    const std::vector<Entity> cars = Query<On<TrafficTag>, Off<PooledEventTag>>(entities).Snapshot();
    // With 100 cars and a count of 70, 30 go. At 120 the inner minimum is 100 and none go; without
    // it the unsigned subtraction would wrap round. A count of -5 is taken as 0, so all go.
    const size_t surplus = cars.size() - std::min(cars.size(), static_cast<size_t>(std::max(count, 0)));
    // The first ones of the query go, whether they are in view or not.
    PoolEntityUtils::DestroyEntity(entities, std::span(cars).first(surplus));
}

// Leaves PreferableCount as it is. ChangeDensity with a count of 0 and destroyOnReduce lowers that
// too.
void TrafficSettings::ClearCars() {
    EntityManager& entities = World::Default().Entities();
    PoolEntityUtils::DestroyEntity(entities, Query<On<TrafficTag>, Off<PooledEventTag>>(entities).Snapshot());
}

}  // namespace city
