/*
 * Holds the raw switches and works out what they amount to together. A field keeps what was set
 * even where it cannot apply; the methods combine it with the world simulation, or with traffic or
 * pedestrians as a whole, so ask the method where there is one. Virtual answers are false here and
 * left to derived settings. The record types at the end are constructed from an asset, and small
 * components refer to them.
 */
#pragma once

#include "city/City.h"
#include "engine/entities/RecordRef.h"
#include "engine/scene/Assets.h"

// The switches on which everything else depends: what is simulated, and how. Designers set them in one asset; the scene's
// initializers decide from it which systems exist, and systems read the records made of it.
namespace city {

enum class WorldSimulationType : int32_t {
    Pellow,       // traffic and pedestrians are entities through and through
    HybridScene,  // cars have their physics on scene objects, which the entity simulation steers
};
enum class PhysicsSimulationType : int32_t { NoPhysics, EntityPhysics };
enum class EntityBakingType : int32_t { EditorSubscene, Runtime };

class GeneralSettingDataCore : public SettingsAsset {
public:
    WorldSimulationType worldSimulationType = WorldSimulationType::Pellow;
    PhysicsSimulationType physicsSimulationType = PhysicsSimulationType::EntityPhysics;
    bool cullPhysics = true;
    bool cullStaticPhysics = true;
    bool forceLegacyPhysics = false;

    // These hold only for what the world simulation allows.
    bool PellowSimulation() const { return worldSimulationType == WorldSimulationType::Pellow; }
    // With HybridScene and EntityPhysics this gives NoPhysics, so PellowPhysics() is false too.
    // The field is untouched and counts again once the world type is Pellow.
    PhysicsSimulationType SimulationType() const {
        return PellowSimulation() ? physicsSimulationType : PhysicsSimulationType::NoPhysics;
    }
    bool PellowPhysics() const { return SimulationType() == PhysicsSimulationType::EntityPhysics; }
    // Culling follows the same rule: cullPhysics is true by default, yet a hybrid scene gets
    // false.
    bool CullPhysics() const { return cullPhysics && PellowSimulation(); }
    bool CullStaticPhysics() const { return cullStaticPhysics && PellowSimulation(); }

    virtual bool HasPlayer() const { return false; }
    static constexpr bool PcPlatform() { return true; }  // there is no build for phones
};

class GeneralSettingDataSimulation : public GeneralSettingDataCore {
public:
    bool carVisualDamageSystemSupport = true;
    // TrafficInitializer reads this field itself, while HasLines() and PellowTraffic() go through
    // TrafficSupport().
    bool hasTraffic = true;
    EntityBakingType trafficBakingType = EntityBakingType::Runtime;
    bool changeLaneSupport = true;
    bool trafficPublicSupport = true;
    bool trainSupport = true;
    bool trafficParkingSupport = true;
    bool antiStuckSupport = true;
    bool avoidanceSupport = true;
    bool railMovementSupport = true;
    bool carHitCollisionReaction = true;
    bool wheelSystemSupport = true;
    bool hasPedestrian = true;
    EntityBakingType pedestrianBakingType = EntityBakingType::Runtime;
    bool pedestrianTriggerSystemSupport = true;
    bool navigationSupport = true;
    bool talkingSupport = true;
    bool benchSystemSupport = true;
    bool propsPhysics = true;
    bool propsDamageSystemSupport = true;
    bool healthSystemSupport = true;

    // Cars that are entities need systems to burst, and to show hits. Hulls do both by themselves.
    bool CarsExplode() const { return healthSystemSupport && PellowSimulation(); }
    bool CarsShowHits() const { return carVisualDamageSystemSupport && PellowSimulation(); }
    bool RailMovementSupport() const { return railMovementSupport && PellowSimulation(); }
    // Differs from the field only in its first letter. With hasPedestrian off, the method is false
    // even while the field is true.
    bool PedestrianTriggerSystemSupport() const { return pedestrianTriggerSystemSupport && hasPedestrian; }
    virtual bool RidesInTraffic() const { return false; }
    // Either reason is enough: with hasTraffic false and RidesInTraffic() true the result is true,
    // and HasLines() then depends on trafficPublicSupport alone. With both false, HasLines() is
    // false whatever that field says.
    bool TrafficSupport() const { return hasTraffic || RidesInTraffic(); }
    bool HasLines() const { return TrafficSupport() && trafficPublicSupport; }
    bool PellowTraffic() const { return TrafficSupport() && PellowSimulation(); }
    virtual bool BulletSupport() const { return false; }
    virtual bool ChasingCarsSupport() const { return false; }
};

struct GeneralCoreSettingsData {
    // Declaring this constructor leaves the record without a default one, so it cannot be made
    // without settings. The same goes for the records below.
    explicit GeneralCoreSettingsData(const GeneralSettingDataCore& settings);
    // The member has the name of its type, so the type is written with its namespace here and in
    // PellowSimulation(). The plain name would change its meaning inside the struct.
    city::WorldSimulationType WorldSimulationType;
    PhysicsSimulationType SimulationType;
    bool CullPhysics;
    bool CullStaticPhysics;

    bool PellowSimulation() const { return WorldSimulationType == city::WorldSimulationType::Pellow; }
    // Asks for both, so a hybrid scene gives false whatever SimulationType holds.
    bool PellowPhysics() const { return PellowSimulation() && SimulationType == PhysicsSimulationType::EntityPhysics; }
};
struct CommonGeneralSettingsData {
    // The settings come by reference, so virtual answers such as BulletSupport() are still those
    // of the derived class.
    explicit CommonGeneralSettingsData(const GeneralSettingDataSimulation& settings);
    bool BulletSupport;
    bool PropsPhysics;
    bool HealthSupport;
    bool PropsDamageSupport;
};
// Parking and public transport are here as well as the pedestrians' own switches; the traffic
// record has neither.
struct PedestrianGeneralSettingsData {
    explicit PedestrianGeneralSettingsData(const GeneralSettingDataSimulation& settings);
    city::EntityBakingType EntityBakingType;
    bool HasPedestrian;
    bool NavigationSupport;
    bool ParkingSupport;
    bool TrafficPublicSupport;
    bool TalkingSupport;
    bool BenchSystemSupport;
    bool TriggerSupport;
};
struct TrafficGeneralSettingsData {
    explicit TrafficGeneralSettingsData(const GeneralSettingDataSimulation& settings);
    city::EntityBakingType EntityBakingType;
    bool HasTraffic;
    bool ChangeLaneSupport;
    bool AntiStuckSupport;
    bool AvoidanceSupport;
    bool RailSupport;
    bool CarVisualDamageSystemSupport;
    bool WheelSystemSupport;
};

// The component holds a reference to the record, not the switches themselves.
struct GeneralCoreSettingsDataReference {
    RecordRef<GeneralCoreSettingsData> Config;
};
struct CommonGeneralSettingsReference {
    RecordRef<CommonGeneralSettingsData> Config;
};
struct PedestrianGeneralSettingsReference {
    RecordRef<PedestrianGeneralSettingsData> Config;
};
struct TrafficGeneralSettingsReference {
    RecordRef<TrafficGeneralSettingsData> Config;
};

}  // namespace city
