/*
 * Describes the general settings for the editor and copies them into the compact records that
 * systems read. The ASSET blocks give each field its label, its help and the condition under which
 * it is shown. A hidden field keeps its value, so the condition alone doesn't switch anything off.
 * The record constructors therefore take some values from methods, which may weigh several
 * settings, and others straight from the field. CitySettingsInitializer builds its records through
 * these constructors.
 */
#include "city/core/GeneralSettings.h"

#include "city/core/ChoiceWords.h"
#include "engine/scene/Describe.h"

namespace city {

// The words go by place: number 0 gets the first and number 1 the second, while a further choice
// would keep its own name. If the order of the enumeration changes, this list has to follow.
static const ChoiceWords collisionWords = ChoiceWords::For<PhysicsSimulationType>({"Pass through each other", "Collide"});

// Labels and help say what a player notices.
ASSET(GeneralSettingDataCore) {
    using T = GeneralSettingDataCore;
    // Not shown, but still copied into GeneralCoreSettingsData, so the stored value matters.
    field("worldSimulationType", &T::worldSimulationType).Hidden();
    field("physicsSimulationType", &T::physicsSimulationType)
        .Label("Cars and people")
        .ShowIf(&T::PellowSimulation)
        .Help("Whether they run into each other, and into houses and lamps");
    field("cullPhysics", &T::cullPhysics)
        .Label("Crashes only near you")
        .ShowIf(&T::PellowPhysics)
        .Help("Off: cars also crash where you don't see it, and the game is slower");
    // Depends on the field above: it is offered only while cullPhysics is on, and PellowPhysics()
    // holds.
    field("cullStaticPhysics", &T::cullStaticPhysics)
        .Label("Solid houses only near you")
        .ShowIf([](const T& on) { return on.PellowPhysics() && on.cullPhysics; })
        .Help("Off: the game is slower, and you will see no difference");
    // Offered only in the case between the two: PellowSimulation() is true, but PellowPhysics() is
    // false. With both true or both false it disappears, and without a player too.
    field("forceLegacyPhysics", &T::forceLegacyPhysics)
        .Label("Loose things fall and roll")
        .ShowIf([](const T& on) { return on.HasPlayer() && on.PellowSimulation() && !on.PellowPhysics(); })
        .Help("Those that a scene brings itself, also while cars and people pass through each other");
}

ASSET(GeneralSettingDataSimulation) {
    using T = GeneralSettingDataSimulation;
    // Takes over the core fields with their labels and conditions, so these are described in one
    // place for both kinds of settings.
    field.Base<GeneralSettingDataCore>();
    field("carVisualDamageSystemSupport", &T::carVisualDamageSystemSupport)
        .Label("Cars show hits")
        .ShowIf(&T::BulletSupport)
        .Help("They shudder and throw sparks when bullets hit them, and then smoke and burn");
    // The record doesn't copy this field directly but asks TrafficSupport(), as do the conditions
    // of several fields below.
    field("hasTraffic", &T::hasTraffic)
        .Label("Traffic")
        .ShowIf([](const T& on) { return !on.RidesInTraffic(); })
        .Help("Off: the streets are empty");
    // Still copied into TrafficGeneralSettingsData as EntityBakingType, although it is hidden.
    field("trafficBakingType", &T::trafficBakingType)
        .Hidden()
        .Help("Without effect: templates are fitted to the settings at the start of the city");
    field("changeLaneSupport", &T::changeLaneSupport)
        .Label("Cars change lanes")
        .ShowIf(&T::TrafficSupport)
        .Help("Where the city plan gives a street several lanes each way");
    field("trafficPublicSupport", &T::trafficPublicSupport)
        .Label("Public transport")
        .ShowIf(&T::TrafficSupport)
        .Help("Buses, trams and trains, as many as the city plan has");
    field("trainSupport", &T::trainSupport)
        .Label("Trains")
        .ShowIf(&T::HasLines)
        .Help("They run on the ring around the city, if its plan has any");
    field("trafficParkingSupport", &T::trafficParkingSupport)
        .Label("Parking")
        .ShowIf(&T::TrafficSupport)
        .Help("Cars park where the city plan has places for them, and people drive off with them");
    field("antiStuckSupport", &T::antiStuckSupport)
        .Label("Traffic jams clear up")
        .ShowIf(&T::TrafficSupport)
        .Help("A car that can't drive on is towed away after a while");
    field("avoidanceSupport", &T::avoidanceSupport)
        .Label("Cars make way")
        .ShowIf(&T::TrafficSupport)
        .Help("Of two that block each other, one backs up");
    field("railMovementSupport", &T::railMovementSupport)
        .Label("Vehicles keep to rails")
        .ShowIf([](const T& on) { return on.HasLines() && on.PellowSimulation(); })
        .Help("Off: no trams run");
    // Hidden in just one case of the physics part: PellowSimulation() true and PellowPhysics()
    // false, which gives false || false. Without PellowSimulation() the second half is true and
    // the field is shown, provided there is traffic.
    field("carHitCollisionReaction", &T::carHitCollisionReaction)
        .Label("Drivers stop after a crash")
        .ShowIf([](const T& on) { return on.TrafficSupport() && (on.PellowPhysics() || !on.PellowSimulation()); })
        .Help("Whom you hit, and who runs into another car, stands for some seconds. Off: he drives on at once");
    field("wheelSystemSupport", &T::wheelSystemSupport)
        .Label("Turning wheels")
        .ShowIf(&T::PellowTraffic)
        .Help("Those of the traffic roll and steer");
    field("hasPedestrian", &T::hasPedestrian).Label("Pedestrians").Help("Off: nobody is on foot but you");
    field("pedestrianBakingType", &T::pedestrianBakingType)
        .Hidden()
        .Help("Without effect: templates are fitted to the settings at the start of the city");
    // Here the condition is the name of a field, given as text. Whoever renames hasPedestrian has
    // to change it in each of these places, as the compiler can't notice.
    field("pedestrianTriggerSystemSupport", &T::pedestrianTriggerSystemSupport)
        .Label("People flee from danger")
        .ShowIf("hasPedestrian")
        .Help("They run from shots, explosions and whoever shows a weapon");
    field("navigationSupport", &T::navigationSupport)
        .Label("People walk around obstacles")
        .ShowIf("hasPedestrian")
        .Help("They go round standing cars");
    field("talkingSupport", &T::talkingSupport)
        .Label("People stop to talk")
        .ShowIf("hasPedestrian")
        .Help("They stand together on the pavement");
    field("benchSystemSupport", &T::benchSystemSupport)
        .Label("People sit on benches")
        .ShowIf("hasPedestrian")
        .Help("They sit down for a while, and go on");
    // The same physics condition as for carHitCollisionReaction, but without the need for traffic.
    field("propsPhysics", &T::propsPhysics)
        .Label("Street furniture can fall")
        .ShowIf([](const T& on) { return on.PellowPhysics() || !on.PellowSimulation(); })
        .Help("Lamps, traffic lights and bins, when a car runs into them. Off: it drives through them");
    // Adds propsPhysics to the condition of the field above, since furniture that can't fall has
    // no use for breaking.
    field("propsDamageSystemSupport", &T::propsDamageSystemSupport)
        .Label("Street furniture can break")
        .ShowIf([](const T& on) { return on.propsPhysics && (on.PellowPhysics() || !on.PellowSimulation()); })
        .Help("Lamps go out, and hydrants spout water");
    // Has no condition, so it is offered whatever the other settings are.
    field("healthSystemSupport", &T::healthSystemSupport)
        .Label("Health and damage")
        .Help("Off: nobody can be hurt, and no car breaks");
}

// The simulation type and both cull flags come from methods; only the world type is the plain
// field. Readers of the record thus get the methods' answers and needn't combine the settings
// again.
GeneralCoreSettingsData::GeneralCoreSettingsData(const GeneralSettingDataCore& settings)
    : WorldSimulationType(settings.worldSimulationType),
      SimulationType(settings.SimulationType()),
      CullPhysics(settings.CullPhysics()),
      CullStaticPhysics(settings.CullStaticPhysics()) {}

// Only BulletSupport is asked through a method. The other flags are copied as stored, so
// PropsDamageSupport can be true while PropsPhysics is false, for instance when propsPhysics was
// turned off later and the dependent field was merely hidden.
CommonGeneralSettingsData::CommonGeneralSettingsData(const GeneralSettingDataSimulation& settings)
    : BulletSupport(settings.BulletSupport()),
      PropsPhysics(settings.propsPhysics),
      HealthSupport(settings.healthSystemSupport),
      PropsDamageSupport(settings.propsDamageSystemSupport) {}

// Parking and public transport are repeated here from the traffic settings, so that systems for
// people needn't read the traffic record. They are the stored flags and say nothing about whether
// there is traffic; the same holds for talking and benches when HasPedestrian is false. Only
// TriggerSupport comes from a method.
PedestrianGeneralSettingsData::PedestrianGeneralSettingsData(const GeneralSettingDataSimulation& settings)
    : EntityBakingType(settings.pedestrianBakingType),
      HasPedestrian(settings.hasPedestrian),
      NavigationSupport(settings.navigationSupport),
      ParkingSupport(settings.trafficParkingSupport),
      TrafficPublicSupport(settings.trafficPublicSupport),
      TalkingSupport(settings.talkingSupport),
      BenchSystemSupport(settings.benchSystemSupport),
      TriggerSupport(settings.PedestrianTriggerSystemSupport()) {}

// HasTraffic and RailSupport come from methods, the rest are stored flags. A reader should look at
// HasTraffic first: ChangeLaneSupport, for one, keeps its value when traffic is off.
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
