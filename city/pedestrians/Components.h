#pragma once

#include "city/core/PlaceGrid.h"
#include "city/crowd/Components.h"
#include "city/road/RoadTypes.h"
#include "city/vehicles/Components.h"
#include "engine/base/Flags.h"
#include "engine/people/Throw.h"

// A pedestrian and the nodes that it walks between, as data. A switchable tag that asks for something is switched on by who
// asks and off by who served it. Distances are metres, times seconds of the world. What shows them is in
// city/crowd/Components.h.
namespace city {

// --- how they are shown ---

// Stored by number, as is the next one.
enum class NpcRigType : int32_t {
    HybridLegacy = 0,           // a rig of scene objects, with an animator
    PureGPU = 1,                // a crowd skin, which plays from an atlas
    HybridAndGPU = 2,           // the rig in view, else the crowd skin
    HybridOnRequestAndGPU = 3,  // the crowd skin, until somebody asks for the rig
};
enum class NpcSkinType : int32_t { RigShowOnlyInView = 0, RigShowAlways = 3, NoSkin = 5 };

struct PedestrianCommonSettings {
    int SkinIndex = 0;
    float LoadSkinTimestamp = 0;  // when it last took a rig or gave one back
};

// --- what they do ---

// Bits, so that several can be in force or allowed. Stored by number.
enum class ActionState : int32_t {
    Default = 0,
    AchievedTarget = 1,
    Idle = 2,
    MovingToNextTargetPoint = 4,
    WaitForGreenLight = 8,
    CrossingTheRoad = 16,
    ScaryRunning = 32,
    Sitting = 64,
    Talking = 128,
    Reset = 256,  // asks to walk on
};
FLAGS(ActionState);

enum class MovementState : int32_t { Default = 0, Idle = 1, Walking = 2, Running = 3 };

struct StateComponent {
    city::ActionState ActionState = city::ActionState::Default;
    city::ActionState AdditiveStateFlags = city::ActionState::Default;         // laid over the main state
    city::MovementState MovementState = city::MovementState::Default;          // follows from the two
    city::MovementState PreviousMovementState = city::MovementState::Default;  // the one that speed and tags were last set for
};
// Requests for another state, which PedestrianStateSystem applies one a frame. Queue them through StateExtensions.
struct NextStateComponent {
    ActionState NextActionState = ActionState::Default;   // Default: none
    ActionState NextActionState2 = ActionState::Default;  // moves up when the first is done
    ActionState NextStateFlags = ActionState::Default;    // the states that may follow the current one; none: any
    ActionState RemoveState = ActionState::Default;       // additive states that end with the next request
    bool ForceState = false;                              // the first request passes NextStateFlags

    bool HasNextState() const { return NextActionState != ActionState::Default; }
    bool CanSwitchState(ActionState state) const { return BitsOf(NextStateFlags) < 1 || HasAny(NextStateFlags, state); }
};
// Asks the animators for the clip of the movement state. They switch it off.
struct MovementStateChangedEventTag : Switchable {};
// It stands: it neither arrives anywhere nor looks for cars. Only IdleSystem switches it off.
struct IdleTag : Switchable {};
// While it lingers at a node.
struct IdleTimeComponent {
    bool IsInitialized = false;  // the time has been drawn
    float DisableIdleTimestamp = 0;
    Entity IdleNode;
};

// --- how they move ---

struct PedestrianMovementSettings {
    float WalkingValue = 0;  // its own two speeds, in metres a second
    float RunningValue = 0;
    float RotationSpeed = 0;  // the share of the remaining turn that a second would make
    float CurrentMovementSpeed = 0;
    float CurrentMovementSpeedSQ = 0;
    Vec3 Aside{0, 0, 0};  // the step that it has made, where it stands, to let somebody through
};
// How fast it gets on, as seen.
struct PaceComponent : Unhashed {
    Vec3 Place{0, 0, 0};
    float Speed = INFINITY;
    bool IsHeld = false;                            // something keeps it from walking: it is shown standing
    AnimationState Step = AnimationState::Default;  // in which it is shown while it steps aside from where it stands, or back
};
struct CircleColliderComponent {
    float Radius = 0;
};
// A custom state moves the pedestrian, and the movement systems don't.
struct CustomMovementTag {};
// The same for code outside the simulation.
struct CustomLocomotionTag {};

// Game code has taken it over: see PedestrianInteractUtils. These are the changes that end when it is handed back.
struct PedestrianInteractTempInfo {
    bool AddedCustomMovement = false;
    bool AddedCustomLocomotion = false;
    bool AddedDisableUnloadSkin = false;
    bool AddedCopyFromSceneObject = false;
    bool DisabledHasTarget = false;
    bool DisabledPreventHybridSkin = false;
    AnimationState CustomState = AnimationState::Default;  // that it was in, if any
};

// --- where they go ---

struct DestinationComponent {
    Vec3 Value{0, 0, 0};
    Vec3 PreviousDestination{0, 0, 0};
    Entity DestinationNode;
    Entity PreviuosDestinationNode;
    Entity DestinationLightEntity;
    Entity PreviousLightEntity;
    float CustomAchieveDistance = 0;  // 0: the configured one
    float CustomAchieveDistanceSQ = 0;

    // The way back.
    DestinationComponent SwapBack() const {
        return {PreviousDestination,   Value, PreviuosDestinationNode, DestinationNode, PreviousLightEntity,
                DestinationLightEntity};
    }
    void SetCustomAchieveDistance(float distance) {
        CustomAchieveDistance = distance;
        CustomAchieveDistanceSQ = distance * distance;
    }
};

struct DestinationDistanceComponent {
    float DestinationDistanceSQ = 0;
};

// It is on its way to its destination. Off while a special node serves it.
struct HasTargetTag : Switchable {};
// It has arrived at an ordinary node, or is done with another one, and is to choose the next.
struct ProcessEnterDefaultNodeTag : Switchable {};
// It has arrived anywhere else, and is to be handed to the system of that kind of node ...
struct ReachTargetTag : Switchable {};
// ... by one of these.
struct ProcessEnterSeatNodeTag {};
struct ProcessEnterCarParkingNodeTag {};
struct ProcessEnterTrafficStationNodeTag {};
struct ProcessEnterTrafficEntryNodeTag {};

// Every arrival raises ReachTargetTag, which the game serves itself, or by a list of the nodes that are still to be visited.
struct CustomReachTargetTag : Switchable {};
struct NodeSequenceElement : BufferElement {
    city::Entity Entity;
};

// --- cars in their way ---

struct NavAgentComponent {
    float RemainingDistance = 0;  // to the end of its path, as the crow flies
    int PathIndex = 0;
    int HasPath = 0;                // 1 while there are waypoints left
    Vec3 PathEndPosition{0, 0, 0};  // where the last or the next plan leads; zero for nowhere
    float LastUpdateTimestamp = 0;  // of the last request for a plan
    Entity ObstacleEntity;          // the car that last stood in its way
};
struct NavAgentSteeringComponent {
    Vec3 SteeringTargetValue{0, 0, 0};
    int SteeringTarget = 0;  // 1 while there is one

    bool HasSteeringTarget() const { return SteeringTarget == 1; }
};
// Asks for a new path to PathEndPosition.
struct UpdateNavTargetTag : Switchable {};
// It follows a path, in place of the straight way.
struct EnabledNavigationTag : Switchable {};
// That path has ended.
struct AchievedNavTargetTag : Switchable {};

// Its paths are planned on the navigation mesh ...
struct NavAgentTag {};
// ... for every leg, with or without a car in the way.
struct PersistNavigationTag {};
struct PersistNavigationComponent {
    Entity CurrentEntity;  // the node that the last plan leads to
};
// A crowd navigation from outside has yet to take it over.
struct AgentInitTag {};

// Its paths lead from corner to corner of the car.
struct LocalAvoidanceAgentTag {};
struct PathLocalAvoidanceEnabledTag : Switchable {};
struct PathPointAvoidanceElement : BufferElement {
    Vec3 Point{0, 0, 0};
};

// On while a car touches the pedestrian, who stands still meanwhile.
struct HasCollisionTag : Switchable {};
struct CollisionComponent {
    Vec3 CollidablePosition{0, 0, 0};  // of the car
    Vec3 CollidableVelocity{0, 0, 0};
    Vec3 CollidableSize{0, 0, 0};
    Vec3 Force{0, 0, 0};  // the car's push; zero while it only holds
    float LastCollisionTimestamp = 0;
    float FirstCollisionTime = 0;  // 0: there is no contact
    bool IsImpulse = false;        // the push is in N s, from physics; else it is a velocity

    float CollideTime() const { return LastCollisionTimestamp - FirstCollisionTime; }
};

// Of who has looked for cars and found none near: until then, and as long as it stays around that place, none can touch it.
struct ContactRestComponent : Unhashed {
    float Until = 0;
    float Margin = 0;  // metres
    Vec3 Place{0, 0, 0};
};

// While it steps away from a car that touched it. See AntistuckUtils.
struct AntistuckDestinationComponent {
    float ActivateTimestamp = 0;
    Vec3 Destination{0, 0, 0};
    Vec3 DstDirection{0, 0, 0};
    Quat DstRotation = Identity;
    ActionState PreviousActionState = ActionState::Default;
    ActionState PreviousFlags = ActionState::Default;
    bool RotationComplete = false;
};
struct AntistuckActivateTag : Switchable {};    // the way is still to be chosen
struct AntistuckDeactivateTag : Switchable {};  // the detour is over

// --- talk, fear and death ---

struct TalkComponent {
    double SwitchTalkingTime = 0;  // of the next gesture
    double StopTalkingTime = 0;    // 0: never
};
// A talk area made it, so the spawner does not count it.
struct TalkAreaComponent {};

// A danger: an entity with this frightens whoever is near, for as long as it exists. See AreaTriggerUtils.
enum class TriggerAreaType : int32_t { Default = 0, FearPointTrigger = 1 };
struct TriggerComponent {
    Vec3 Position{0, 0, 0};
    float TriggerDistanceSQ = 0;
    city::TriggerAreaType TriggerAreaType = TriggerAreaType::Default;  // only a FearPointTrigger makes people run
};
// It notices dangers ...
struct TriggerConsumerTag {};
// ... and keeps the nearest ones in mind.
struct ImpactTriggerData {
    static constexpr size_t Most = 3;

    Vec3 TriggerPositions[Most]{{0, 0, 0}, {0, 0, 0}, {0, 0, 0}};
    int Count = 0;
    float TriggerDistanceSQ = 0;  // of the widest
    float StartTime = 0;
    float EndTime = 0;

    std::span<const Vec3> Dangers() const { return std::span(TriggerPositions).first(static_cast<size_t>(Count)); }
};
struct ProcessScaryRunningTag : Switchable {};  // it has just been frightened
struct ScaryRunningTag : Switchable {};         // it runs away

// How it stood when it died, and what hit it.
struct RagdollComponent {
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
    Vec3 ForceDirection{0, 0, 0};
    float ForceMultiplier = 0;
    bool Activated = false;
    bool HasFrightened = false;  // others know of its death
    HittingCar Car;              // which has killed it, if one has
};
struct RagdollActivateEventTag : Switchable {};
// Its own rig falls, and no body from a pool.
struct CustomRagdollTag {};

// --- the template of them all ---

struct PedestrianEntityPrefabComponent {
    Entity PrefabEntity;  // null: the settings name none
};

// --- nodes; their connections are in city/graph/Components.h ---

struct NodeSettingsComponent {
    PedestrianNodeType NodeType = PedestrianNodeType::Default;
    city::NodeShapeType NodeShapeType = city::NodeShapeType::Circle;
    float Weight = 0;                 // when its neighbours choose
    float SumWeight = 0;              // of its connections
    float CustomAchieveDistance = 0;  // 0: the configured one
    bool CanSpawnInVision = false;
    float ChanceToSpawn = 0;
    float MaxPathWidth = 0;  // the area in which walkers choose their aim ...
    float Height = 0;
    bool HasMovementRandomOffset = false;  // ... unless they all aim at its middle
};

// Choosing a node takes no place; only who stays there does.
struct NodeCapacityComponent {
    int MaxAvailaibleCount = -1;  // -1: unlimited
    int CurrentCount = 0;         // of free places

    bool IsUnlimited() const { return MaxAvailaibleCount < 0; }
    bool IsAvailable() const { return IsUnlimited() || CurrentCount > 0; }
    void Enter() {
        if (!IsUnlimited()) CurrentCount = std::clamp(CurrentCount - 1, 0, MaxAvailaibleCount);
    }
    void Leave() {
        if (!IsUnlimited()) CurrentCount = std::min(CurrentCount + 1, MaxAvailaibleCount);
    }
};

struct NodeLightSettingsComponent {
    Entity LightEntity;  // null: none
    bool HasCrosswalk = false;
    int CrosswalkIndex = -1;  // -1: it is no end of a crosswalk

    bool HasSameIndex(const NodeLightSettingsComponent& other) const {
        return CrosswalkIndex != -1 && CrosswalkIndex == other.CrosswalkIndex;
    }
    // The two are the ends of one crosswalk.
    bool IsCrosswalk(const NodeLightSettingsComponent& other) const {
        return HasSameIndex(other) && HasCrosswalk && other.HasCrosswalk && LightEntity == other.LightEntity;
    }
};

struct NodeCanSpawnInVisionTag {};
struct NodeHasCapacityOptionTag {};  // its places are limited
struct CustomSpawnerTag {};          // the spawner leaves it alone

// The lane that a node stands at ...
struct NodeLinkedTrafficNodeComponent {
    Entity LinkedEntity;
};
// ... and, on a lane, the nodes that stand at it.
struct ConnectedPedestrianNodeElement : BufferElement {
    Entity PedestrianNodeEntity;
};

// How long people stay at a place to linger, or wait at a station.
struct NodeIdleComponent {
    float MinIdleTime = 0;
    float MaxIdleTime = 0;
};

// A bench.
struct NodeSeatSettingsComponent {
    Vec3 InitialPosition{0, 0, 0};
    Quat InitialRotation = Identity;
    int SeatsCount = 0;
    Vec3 BaseOffset{0, 0, 0};
    float SeatOffset = 0;
    float EnterSeatOffset = 0;
    float SeatHeight = 0;
    bool RevertSeatDirection = false;
};
struct BenchSeatElement : BufferElement {
    Entity Seat;  // who holds it; null: it is free
};

// A talk area.
struct NodeTalkAreaTag {};
struct SpawnAreaComponent {
    PedestrianAreaShapeType AreaType = PedestrianAreaShapeType::Square;
    float AreaSize = 0;
    int MinSpawnCount = 0;  // of groups
    int MaxSpawnCount = 0;
};
struct TalkAreaSettingsComponent {
    bool UnlimitedTalkTime = false;
    float MinTalkTime = 0;
    float MaxTalkTime = 0;
};
struct NodeAreaSpawnRequestedTag : Switchable {};
struct NodeAreaSpawnedTag : Switchable {};  // and has not been culled since

// A station: who waits there, first come first.
struct WaitQueueElement : BufferElement {
    Entity PedestrianEntity;
    bool Activated = false;  // it has been sent to a door
};
struct WaitQueueComponent {
    float LastActiveTimeStamp = 0;  // nobody is sent before this
    int ActivatedCount = 0;
};
// On: a vehicle stands at the stop.
struct NodeProcessWaitQueueTag : Switchable {};
// On who waits. It outlives the pedestrian, so that the place is given back.
struct WaitQueueLinkedComponent : CleanUp {
    Entity NodeEntity;
    float BoardsUntil = 0;  // once it has been sent to a door: how long it stays in the queue, and so keeps the vehicle waiting
};

// --- how others find them ---

enum class NpcType : int32_t { Default = 0, Player = 1, Pedestrian = 2, Npc = 3 };
// Whoever has it is filed.
struct NpcTypeComponent {
    NpcType Type = NpcType::Default;
};

// A person as others find them near a place.
struct alignas(64) NpcHashEntityComponent {  // a cache line
    city::Entity Entity;
    Vec3 Position{0, 0, 0};
    city::FactionType FactionType = FactionType::All;
    float ColliderRadius = 0;
    bool IsObstacle = false;   // to cars
    bool IsCharacter = false;  // a player, an officer: no pedestrian
    bool Sits = false;
    // Where they are going, so that drivers can yield in time.
    Vec3 Velocity{0, 0, 0};
    float SecondsToAim = 0;
    float Leeway = 0;  // metres by which they may soon leave that line
};

using PeopleGrid = PlaceGrid<NpcHashEntityComponent>;

// All people by place: a single component.
struct NpcHashMap : Unhashed {
    const PeopleGrid* NpcMultiHashMap = nullptr;
};

}  // namespace city
