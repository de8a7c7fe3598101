#include "city/core/Groups.h"
#include "city/pedestrians/Configs.h"
#include "city/traffic/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

static void NoteWay(NpcHashEntityComponent& person, const Vec3& aim, float speed) {
    const Vec3 way = Flat(aim - person.Position);
    if (speed <= 0 || way == Zero) return;
    person.SecondsToAim = Length(way) / speed;
    person.Velocity = way / person.SecondsToAim;
}

// A character may turn at any moment.
static void NoteRun(NpcHashEntityComponent& person, const Vec3& velocity) {
    constexpr float SecondsToTurn = 1;
    person.Velocity = Flat(velocity);
    person.SecondsToAim = SecondsToTurn;
}

static bool IsCharacter(NpcType type) { return type == NpcType::Player || type == NpcType::Npc; }

// At a corner of a way round a car, people turn where no driver expects it.
static void NoteDetour(NpcHashEntityComponent& person, const Vec3& corner, const Vec3& destination, float speed) {
    constexpr float SecondsBeforeCorner = 2, Leeway = 1.2f;
    NoteWay(person, corner, speed);
    const bool isLast = DistanceSquared(corner, destination) < 1;
    if (!isLast && speed > 0 && person.SecondsToAim < SecondsBeforeCorner) person.Leeway = Leeway;
}

// Files every person by place, in view or not, alive or dead.
struct NpcHashMapSystem : System {
    Query<const NpcTypeComponent, const LocalTransform, Maybe<const StateComponent>, Maybe<const CircleColliderComponent>,
          Maybe<const FactionTypeComponent>, Maybe<const PedestrianMovementSettings>, Maybe<const DestinationComponent>,
          Maybe<const NavAgentSteeringComponent>, Maybe<const AntistuckDestinationComponent>, Maybe<const VelocityComponent>>
        people_;
    Setting<NpcCommonConfigReference> config_;
    MaybeSetting<TrafficNpcObstacleConfigReference> braking_;
    std::vector<NpcHashEntityComponent> found_;
    PeopleGrid filed_;

    void OnCreate() override { Entities().Add(Self(), NpcHashMap{.NpcMultiHashMap = &filed_}); }
    void OnStartRunning() override { found_.reserve(static_cast<size_t>(config_->NpcHashMapCapacity)); }
    void OnStopRunning() override { filed_ = {}; }  // the scene is gone, and its people with it

    void OnUpdate() override {
        found_.resize(people_.Count());
        people_.Parallel([&](Step at, const NpcTypeComponent& npc, const LocalTransform& place, const StateComponent* state,
                             const CircleColliderComponent* collider, const FactionTypeComponent* faction,
                             const PedestrianMovementSettings* movement, const DestinationComponent* destination,
                             const NavAgentSteeringComponent* steering, const AntistuckDestinationComponent* stepsAway,
                             const VelocityComponent* velocity) {
            found_[at.Index] = {.Entity = at.Self,
                                .Position = place.Position,
                                .FactionType = faction ? faction->Value : FactionType::All,
                                .ColliderRadius = collider ? collider->Radius : 0,
                                .IsObstacle = IsObstacle(npc.Type, state),
                                .IsCharacter = IsCharacter(npc.Type)};
            if (velocity) NoteRun(found_[at.Index], velocity->Value);
            if (!movement || !destination || !steering) return;
            const float speed = movement->CurrentMovementSpeed;
            if (stepsAway) NoteWay(found_[at.Index], stepsAway->Destination, speed);
            else if (!steering->HasSteeringTarget()) NoteWay(found_[at.Index], destination->Value, speed);
            else NoteDetour(found_[at.Index], steering->SteeringTargetValue, destination->Value, speed);
        });
        filed_.File(found_);
    }

    bool IsObstacle(NpcType type, const StateComponent* state) const {
        if (!braking_ || IsCharacter(type)) return true;
        return state && HasAny(state->ActionState, static_cast<ActionState>(braking_->ObstacleActionStates));
    }
};
SYSTEM(NpcHashMapSystem).In<HashMapGroup>();

}  // namespace city
