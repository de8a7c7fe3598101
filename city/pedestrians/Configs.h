#pragma once

#include "city/pedestrians/Components.h"
#include "engine/entities/RecordRef.h"

#include <vector>

// The settings of pedestrians, as systems read them: each record is immutable and held by one entity of the world. They come
// from PedestrianSpawnerConfigHolder and from the components in ConfigAuthorings.h. Speeds are metres a second, angles degrees.
namespace city {

// All of these are stored by number.
enum class PedestrianEntityType : int32_t { NoPhysics = 0, Physics = 1 };
enum class CollisionType : int32_t { Calculate = 0, Physics = 1, Disabled = 2 };
// Whether only the way round a car is planned, or every leg.
enum class NpcNavigationType : int32_t { Temp = 0, Persist = 1 };
enum class ObstacleAvoidanceType : int32_t {
    Disabled = 0,
    CalcNavPath = 1,      // by a plan on the navigation mesh
    LocalAvoidance = 2,   // from corner to corner of the car
    CrowdNavigation = 3,  // code from outside moves them
};
// Whether the way leads round one car, or round all that stand close to it.
enum class ObstacleAvoidanceMethod : int32_t { Simple = 0, FindNeighbors = 1 };
enum class RagdollType : int32_t { Default = 0, Custom = 1 };

constexpr bool HasLegacySkin(NpcRigType rig) { return rig != NpcRigType::PureGPU; }
constexpr bool HasGPUSkin(NpcRigType rig) { return rig != NpcRigType::HybridLegacy; }

// What each new pedestrian gets.
struct PedestrianSettings {
    float MinWalkingSpeed = 0;
    float MaxWalkingSpeed = 0;
    float MinRunningSpeed = 0;
    float MaxRunningSpeed = 0;
    float RotationSpeed = 0;
    float ColliderRadius = 0;
    int Health = 0;  // 0 where nobody has any
    NpcNavigationType NavigationType{};
    NpcSkinType SkinType{};
    PedestrianEntityType EntityType{};
    NpcRigType RigType{};
    bool HasRig = false;
    bool LerpRotation = false;
    bool LerpRotationInView = false;  // only there
    int MaxSkinIndex = 0;             // how many skins there are
};
struct PedestrianSettingsReference {
    RecordRef<PedestrianSettings> Config;
};

// What their template is composed of.
struct MiscConversionSettings {
    NpcSkinType PedestrianSkinType{};
    float PedestrianColliderRadius = 0;
    bool HasRig = false;
    NpcRigType PedestrianRigType{};
    PedestrianEntityType EntityType{};
    NpcNavigationType PedestrianNavigationType{};
    city::ObstacleAvoidanceType ObstacleAvoidanceType{};
    city::CollisionType CollisionType{};
    bool HasRagdoll = false;
    city::RagdollType RagdollType{};
};
struct MiscConversionSettingsReference {
    RecordRef<MiscConversionSettings> Config;
};

struct PedestrianSpawnSettings {
    int MinPedestrianCount = 0;
    float MaxPedestrianPerNode = 0;  // 0: no matter
    float MinSpawnDelay = 0;
    float MaxSpawnDelay = 0;
};
struct PedestrianSpawnSettingsReference {
    RecordRef<PedestrianSpawnSettings> Config;
};

struct TalkSpawnSettings {
    float TalkingPedestrianSpawnChance = 0;
    float MinTalkTime = 0;
    float MaxTalkTime = 0;
};
struct TalkSpawnSettingsReference {
    RecordRef<TalkSpawnSettings> Config;
};

struct DestinationConfig {
    float AchieveDistanceSQ = 1;
    bool IgnorePreviousDst = true;  // people don't turn back while another node is left
};
struct DestinationConfigReference {
    RecordRef<DestinationConfig> Config;
};

// --- states ---

enum class StateType : int32_t {
    Default = 0,         // takes the place of the main state
    ExternalSystem = 1,  // only decides what may follow; another system does the rest
    Additive = 2,        // is laid over the main state
    AdditiveAny = 3,     // the same, whatever may follow the current one
};
struct StateData {
    ActionState SourceState = ActionState::Default;
    ActionState NextStates = ActionState::Default;  // that may follow; none: any
    city::StateType StateType = city::StateType::Default;
};
struct MovementStateActionBindingData {
    ActionState PedestrianActionState = ActionState::Default;
    MovementState PedestrianMovementState = MovementState::Default;
};
// The table of the state machine. A state without a row is a main state that anything may follow, and walks.
struct CommonStateData {
    std::vector<StateData> States;
    std::vector<MovementStateActionBindingData> Bindings;
    ActionState IdleStates = ActionState::Default;  // all that are bound to standing
};
struct CommonStateDataReference {
    RecordRef<CommonStateData> Config;
};

// --- cars in their way ---

struct NavAgentConfig {
    float UpdateFrequency = 1;             // seconds between two plans, at least
    float MaxDistanceToTargetNode = 0.3f;  // a waypoint is passed
    float MaxCollisionTime = 1;            // seconds against a car, after which a plan is given up
    float RecalcFrequency = 1;             // seconds after which who is still blocked asks again
    float MaxDistanceToObstacleSQ = 10 * 10;
    float MaxHeightDiff = 10;
    float MaxObstacleSpeed = 1;  // a faster car will be elsewhere by the time that anybody has walked round it
    // A plan is given up when its next corner is at least this far, although its end is at most that far. Without a mesh, it is
    // when the way is at least so much longer than the straight one.
    bool RevertTargetSupport = true;
    float RevertSteeringTargetDistance = 15;
    float RevertEndTargetRemainingDistance = 6;
};
struct NavAgentConfigReference {
    RecordRef<NavAgentConfig> Config;
};

struct ObstacleAvoidanceSettingsData {
    city::ObstacleAvoidanceMethod ObstacleAvoidanceMethod = city::ObstacleAvoidanceMethod::FindNeighbors;
    float MaxSurfaceAngle = 5;
    float ObstacleAvoidanceOffset = 1;
    float AchieveDistanceSQ = 0.5f * 0.5f;
    bool CheckTargetAvailability = false;
    int SearchNewTargetAttemptCount = 10;
};
struct ObstacleAvoidanceSettingsReference {
    RecordRef<ObstacleAvoidanceSettingsData> SettingsReference;
};

struct AntistuckConfig {
    bool AntistuckEnabled = true;
    float TargetDirectionDot = 0.95f;
    float AchieveDistanceSQ = 0.4f * 0.4f;
    float TargetPointOffset = 1.5f;
};
struct AntistuckConfigReference {
    RecordRef<AntistuckConfig> Config;
};

struct NpcCommonConfig {
    bool HashEnabled = true;
    int NpcHashMapCapacity = 300;  // to begin with
};
struct NpcCommonConfigReference {
    RecordRef<NpcCommonConfig> Config;
};

// --- benches, fear and sounds ---

struct BenchConfig {
    float MinIdleTime = 0;
    float MaxIdleTime = 0;
    float EntryDistance = 0.2f;
    float ExitIdleDuration = 0.4f;
    float SittingMovementSpeed = 1;  // the share of the remaining way that a second would make ...
    float SittingRotationSpeed = 2;  // ... and of the remaining turn
    float SitPointDistanceSQ = 0.15f * 0.15f;
};
struct BenchConfigReference {
    RecordRef<BenchConfig> Config;
};

struct ScaryTriggerConfig {
    float DeathTriggerSqDistance = 25;
    float DeathTriggerDuration = 1;
    bool HasScreamSound = true;
    int ScreamEntityLimit = 4;
    float ChanceToScream = 0.2f;
    float MinScreamDelay = 0;
    float MaxScreamDelay = 0;
    int ScreamSoundId = -1;    // -1: none
    float LongestStartle = 0;  // seconds in which somebody ducks before they run
};
struct ScaryTriggerConfigReference {
    RecordRef<ScaryTriggerConfig> Config;
};

struct TriggerDataConfig {
    float ImpactTriggerDuration = 0;  // 0: for ever
    friend bool operator==(const TriggerDataConfig&, const TriggerDataConfig&) = default;
};
struct TriggerConfig {
    int TriggerHashMapCapacity = 20;
    float TriggerHashMapCellSize = 15;
    std::vector<TriggerDataConfig> TriggerDataConfigs;  // by TriggerAreaType
};
struct TriggerConfigReference {
    RecordRef<TriggerConfig> Config;
};

struct SoundConfig {
    int DeathSoundId = -1;  // -1: none
    int EnterTramSoundId = -1;
    int ExitTramSoundId = -1;
};
struct SoundConfigReference {
    RecordRef<SoundConfig> Config;
};

}  // namespace city
