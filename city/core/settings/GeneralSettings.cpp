#include "city/core/GeneralSettings.h"

#include "engine/scene/Describe.h"

namespace city {

ASSET(GeneralSettingDataCore) {
    using T = GeneralSettingDataCore;
    field("worldSimulationType", &T::worldSimulationType).Hidden();
    field("physicsSimulationType", &T::physicsSimulationType)
        .Label("Physics")
        .ShowIf(&T::PellowSimulation)
        .Help("Whether cars and people have bodies that collide");
    field("cullPhysics", &T::cullPhysics)
        .Label("Rest far moving bodies")
        .ShowIf(&T::PellowPhysics)
        .Help("On/off culling of the physics of dynamic objects that are far from the player");
    field("cullStaticPhysics", &T::cullStaticPhysics)
        .Label("Rest far fixed bodies")
        .ShowIf([](const T& on) { return on.PellowPhysics() && on.cullPhysics; })
        .Help("On/off culling of the physics of static objects that are far from the player");
    field("forceLegacyPhysics", &T::forceLegacyPhysics)
        .Label("Always run object physics")
        .ShowIf([](const T& on) { return on.HasPlayer() && on.PellowSimulation() && !on.PellowPhysics(); })
        .Help("Force enable built-in physics, otherwise built-in physics will be disabled when ragdoll is disabled");
}

ASSET(GeneralSettingDataSimulation) {
    using T = GeneralSettingDataSimulation;
    field.Base<GeneralSettingDataCore>();
    field("carVisualDamageSystemSupport", &T::carVisualDamageSystemSupport)
        .Label("Bullet marks on cars")
        .ShowIf(&T::BulletSupport)
        .Help("On/off visual hit feature for traffic vehicles by bullets");
    field("hasTraffic", &T::hasTraffic)
        .Label("Traffic")
        .ShowIf([](const T& on) { return !on.RidesInTraffic(); })
        .Help("On/off traffic vehicle in the city");
    field("trafficBakingType", &T::trafficBakingType)
        .Hidden()
        .Help("Without effect: templates are fitted to the settings at the start of the city");
    field("changeLaneSupport", &T::changeLaneSupport)
        .Label("Cars change lanes")
        .ShowIf(&T::TrafficSupport)
        .Help("On/off feature to change lanes for traffic");
    field("trafficPublicSupport", &T::trafficPublicSupport)
        .Label("Public transport")
        .ShowIf(&T::TrafficSupport)
        .Help("On/off public traffic vehicle in the city");
    field("trainSupport", &T::trainSupport).Label("Trains").ShowIf(&T::HasLines).Help("On/off built-in train systems");
    field("trafficParkingSupport", &T::trafficParkingSupport)
        .Label("Parking")
        .ShowIf(&T::TrafficSupport)
        .Help("On/off systems for parking vehicles in the city");
    field("antiStuckSupport", &T::antiStuckSupport)
        .Label("Remove stuck cars")
        .ShowIf(&T::TrafficSupport)
        .Help("On/off antistuck feature for vehicles");
    field("avoidanceSupport", &T::avoidanceSupport)
        .Label("Cars avoid each other")
        .ShowIf(&T::TrafficSupport)
        .Help("On/off avoidance of the vehicles");
    field("railMovementSupport", &T::railMovementSupport)
        .Label("Vehicles keep to rails")
        .ShowIf([](const T& on) { return on.HasLines() && on.PellowSimulation(); })
        .Help("On/off rail movement for traffic on rail paths");
    field("carHitCollisionReaction", &T::carHitCollisionReaction)
        .Label("Cars react to crashes")
        .ShowIf([](const T& on) { return on.TrafficSupport() && on.PellowPhysics(); })
        .Help("On/off traffic collision reaction to other traffic cars");
    field("wheelSystemSupport", &T::wheelSystemSupport)
        .Label("Turning wheels")
        .ShowIf(&T::PellowTraffic)
        .Help("On/off simple wheel system for traffic vehicles");
    field("hasPedestrian", &T::hasPedestrian).Label("Pedestrians").Help("On/off pedestrians in the city");
    field("pedestrianBakingType", &T::pedestrianBakingType)
        .Hidden()
        .Help("Without effect: templates are fitted to the settings at the start of the city");
    field("pedestrianTriggerSystemSupport", &T::pedestrianTriggerSystemSupport)
        .Label("People flee from danger")
        .ShowIf("hasPedestrian")
        .Help("On/off trigger feature for pedestrians (fear running due bullets etc...)");
    field("navigationSupport", &T::navigationSupport)
        .Label("People walk around obstacles")
        .ShowIf("hasPedestrian")
        .Help("On/off navigation systems for pedestrians");
    field("talkingSupport", &T::talkingSupport)
        .Label("People stop to talk")
        .ShowIf("hasPedestrian")
        .Help("On/off talking systems for pedestrians");
    field("benchSystemSupport", &T::benchSystemSupport)
        .Label("People sit on benches")
        .ShowIf("hasPedestrian")
        .Help("On/off bench systems for pedestrians");
    field("propsPhysics", &T::propsPhysics)
        .Label("Street furniture can fall")
        .ShowIf([](const T& on) { return on.PellowPhysics() || !on.PellowSimulation(); })
        .Help("On/off physics for props");
    field("propsDamageSystemSupport", &T::propsDamageSystemSupport)
        .Label("Street furniture can break")
        .ShowIf([](const T& on) { return on.propsPhysics && (on.PellowPhysics() || !on.PellowSimulation()); })
        .Help("On/off damage systems for props");
    field("healthSystemSupport", &T::healthSystemSupport)
        .Label("Health and damage")
        .Help("On/off health systems for all entities (vehicles, pedestrians, etc...)");
}

GeneralCoreSettingsData::GeneralCoreSettingsData(const GeneralSettingDataCore& settings)
    : WorldSimulationType(settings.worldSimulationType),
      SimulationType(settings.SimulationType()),
      CullPhysics(settings.CullPhysics()),
      CullStaticPhysics(settings.CullStaticPhysics()) {}

CommonGeneralSettingsData::CommonGeneralSettingsData(const GeneralSettingDataSimulation& settings)
    : BulletSupport(settings.BulletSupport()),
      PropsPhysics(settings.propsPhysics),
      HealthSupport(settings.healthSystemSupport),
      PropsDamageSupport(settings.propsDamageSystemSupport) {}

PedestrianGeneralSettingsData::PedestrianGeneralSettingsData(const GeneralSettingDataSimulation& settings)
    : EntityBakingType(settings.pedestrianBakingType),
      HasPedestrian(settings.hasPedestrian),
      NavigationSupport(settings.navigationSupport),
      ParkingSupport(settings.trafficParkingSupport),
      TrafficPublicSupport(settings.trafficPublicSupport),
      TalkingSupport(settings.talkingSupport),
      BenchSystemSupport(settings.benchSystemSupport),
      TriggerSupport(settings.PedestrianTriggerSystemSupport()) {}

TrafficGeneralSettingsData::TrafficGeneralSettingsData(const GeneralSettingDataSimulation& settings)
    : EntityBakingType(settings.trafficBakingType),
      HasTraffic(settings.TrafficSupport()),
      ChangeLaneSupport(settings.changeLaneSupport),
      AntiStuckSupport(settings.antiStuckSupport),
      AvoidanceSupport(settings.avoidanceSupport),
      RailSupport(settings.RailMovementSupport()),
      CarVisualDamageSystemSupport(settings.carVisualDamageSystemSupport),
      WheelSystemSupport(settings.wheelSystemSupport) {}

}  // namespace city
