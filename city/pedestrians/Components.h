#pragma once

#include "city/vehicles/Components.h"
#include "engine/base/Flags.h"
#include "engine/base/KeyedLists.h"

// A pedestrian, as data. Distances are metres, times seconds of the world. What shows them is in city/crowd/Components.h.
namespace city {

class PedestrianRagdoll;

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
// Asks the animators for the clip of the movement state. They switch it off.
struct MovementStateChangedEventTag : Switchable {};

// A custom state moves the pedestrian, and the movement systems don't.
struct CustomMovementTag {};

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

struct NavAgentComponent {
    float RemainingDistance = 0;  // to the end of its path, as the crow flies
    int PathIndex = 0;
    int HasPath = 0;                // 1 while there are waypoints left
    Vec3 PathEndPosition{0, 0, 0};  // where the next plan leads; zero for nowhere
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

// --- how others find them ---

// A person as others find them near a place.
struct NpcHashEntityComponent {
    city::Entity Entity;
    Vec3 Position{0, 0, 0};
    city::FactionType FactionType = FactionType::All;
    float ColliderRadius = 0;
    bool IsObstacle = false;  // to cars
};

// All people by place: a single component. The key is HashMapHelper's for the position at height 0, in cells of its default
// size.
struct NpcHashMap : Unhashed {
    const KeyedLists<NpcHashEntityComponent>* NpcMultiHashMap = nullptr;
};

}  // namespace city
