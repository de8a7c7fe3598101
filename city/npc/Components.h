#pragma once

#include "city/core/NpcTypes.h"
#include "city/vehicles/Components.h"
#include "engine/base/KeyedLists.h"
#include "engine/entities/RecordRef.h"

#include <limits>
#include <optional>

// A character on foot as data: the player's, one of the band, or an officer. Its scene object shows it. Distances are metres,
// times seconds of the world.
namespace city {

struct NpcTag {};

// --- what it wants ---

// The player's input, NpcInputSystem and whoever sends a character somewhere write it; its body and its weapon obey.
struct InputComponent {
    Vec3 ShootDirection{0, 0, 0};   // towards what it aims at; zero: it does not
    Vec3 ShootInput{0, 0, 0};       // the player's own, on the ground
    Vec3 CaughtDirection{0, 0, 0};  // towards what the crosshair has caught: its bullets fly there. Zero: nothing
    Vec2 MovingInput{0, 0};         // along the world's x and z, at most 1 long
};

// What whoever leads the character has chosen for it.
struct NpcTargetComponent {
    bool HasMovementTarget = false;
    Vec3 MovementTargetPosition{0, 0, 0};
    float MovementTargetDistance = 0;
    Vec3 ShootingTargetPosition{0, 0, 0};
    float ShootingTargetDistance = 0;
    float ShootingRange = 6;  // it shoots at nothing beyond
    bool HasShootingTarget = false;
    bool ShootsOnTheRun = false;  // else it stands for it
};
struct NpcNavAgentComponent {
    int PathCalculated = 0;  // 1 while it follows a path that was planned for the present target
};

// --- how it moves ---

// A character's gait relative to its aim. Its animator blends motions by this.
struct AnimatorMovementComponent {
    float CurrentSideLerp = 0;     // from -1 to 1: the angle from the aim to the way, by a right angle
    float CurrentForwardLerp = 0;  // 0: it stands; 1: it runs; negative: backwards
    float TargetForwardLerp = 0;
    float RunningSpeed = 4;  // m/s
    Vec3 Shove{0, 0, 0};     // m/s along the ground, by which a blast throws it; that fades
    Vec3 Place{0, 0, 0};     // where the character was before its last step
    float WantedSpeed = 0;   // m/s in that step
    float Headway = 1;       // the share of its way that it gets on, smoothed: 0 against a wall
};
// On characters that no player steers, so that they don't run on the spot where something holds them.
struct HeadwayComponent {
    Vec3 Place{0, 0, 0};  // where it last got on
    float Seconds = 0;    // for which it has tried to go on since, or rested from that
    int Rests = 0;        // at that place
};
struct NpcCombatStateComponent {
    bool IsShooting = false;     // its animator aims
    float ReducationFactor = 0;  // of its speed meanwhile, by the weapon; 0: none
};

struct NpcStateComponent {
    bool IsGrounded = true;
    bool IsLanded = false;
    bool IsFalling = false;
    Vec3 GroundNormal{0, 1, 0};
};
// What the animator is told of a character's fall, and what the animator answers.
struct AnimatorStateComponent {
    bool IsFalling = false;
    bool ShortFalling = false;
    bool StartedLanding = false;
    bool IsLanded = false;  // it stands again
};
struct AnimatorFallingState : Switchable {};

// On a point just above the sole, which is a child of the body. It measures how far the ground is.
struct GroundCasterComponent {
    static constexpr float NoGround = std::numeric_limits<float>::max();

    uint32_t CastingLayer = 0;  // the collision categories of ground
    float Distance = 0;         // NoGround: farther than it looks
    Vec3 Normal{0, 1, 0};       // of that ground

    bool Hit() const { return Distance != NoGround; }
};
struct GroundCasterRef {
    Entity CasterEntity;
};

struct NpcGroundConfig {
    float CastDistance = 6;
    float StopFallingDistance = 6;
    float FallingDistance = 2;
    float GroundedDistance = 0.1f;
};
struct NpcGroundConfigReference {
    RecordRef<NpcGroundConfig> Config;
};

// --- where it is sent ---

// An order, see NpcBehaviourEntity::SetCustomTarget. Until it is taken back, the character chooses no targets of its own.
struct NpcCustomDestinationComponent {
    Vec3 Destination{0, 0, 0};
    Quat DstRotation = Identity;  // once it is there; the identity leaves it as it came
    bool HasArrived = false;
};

// --- whom it fights ---

struct EnemyNpcTag {};
struct EnemyNpcCombatStateTag {};
struct FiringCarTag : Switchable {};  // officers shoot from its windows, in turns
struct EnemyNpcTargetComponent {
    Entity Target;
    float Range = 6;  // from where it shoots. Each has its own, or they would all stand on one circle
    // Where it last got on, when that was, and how often it has given up a way.
    Vec3 Place{0, 0, 0};
    float PlaceTime = 0;
    int Detours = 0;
};

// --- its templates ---

enum class NpcEntityShapeType : int32_t { Player, Mob, Police };

// The body that characters of a kind get. One entity for each kind.
struct NpcPrefabComponent {
    NpcEntityShapeType ShapeType = NpcEntityShapeType::Player;
    Entity PrefabEntity;
};

// --- bullets ---

struct BulletComponent {
    city::FactionType FactionType{};  // of who fired it
    // Of the player's band: the car at which he aims, or null. It strikes no others but those of the police.
    std::optional<Entity> OnlyCar;
};
struct BulletStatsComponent {
    float FlySpeed = 0;
    float LifeTime = 0;  // that is left
    int Damage = 0;
};
// Its way in this frame, all of which is tested: in a long frame it could jump over a person.
struct BulletWayComponent {
    Vec3 From{0, 0, 0};
    Vec3 To{0, 0, 0};
};

// A template, on an entity of its own.
struct BulletEntityPrefab {
    Entity PrefabEntity;
    city::BulletType BulletType = city::BulletType::Default;
};
struct BulletEntityData {
    city::Entity Entity;
    Vec3 Position{0, 0, 0};
    Vec3 Forward{0, 0, 0};
    city::FactionType FactionType{};
    int Damage = 0;
};
// All bullets by place, in the cells of HashMapHelper: a single component.
struct BulletHashMap : Unhashed {
    const KeyedLists<BulletEntityData>* Bullets = nullptr;
};

// --- the camera ---

// Something burst here: a single entity, for one frame.
struct CameraShakeEventData {
    Vec3 Position{0, 0, 0};
};

}  // namespace city
