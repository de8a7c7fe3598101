/*
 * Builds a list of all people anew in each update and files it in a grid that is searched by
 * place. Parallel workers first fill one entry a person: where they are, how they will move on,
 * for how long that holds, and whether they count as an obstacle. The finished list then goes into
 * the grid in one step. Others reach the grid through the NpcHashMap component, which holds a
 * pointer to it.
 */
#include "city/core/Groups.h"
#include "city/pedestrians/Configs.h"
#include "city/traffic/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

#include <new>

namespace city {

namespace {

// How somebody goes on from here, as far as it is known.
struct Course {
    // Metres a second. The defaults describe somebody who stands and of whom nothing more is
    // known.
    Vec3 Velocity{0, 0, 0};
    float Seconds = 0;
};

// A character may turn at any moment.
Course CourseOf(const VelocityComponent* velocity) {
    constexpr float SecondsToTurn = 1;
    return velocity ? Course{Flat(velocity->Value), SecondsToTurn} : Course();
}

// Somebody with 6 m to go at 1.5 m/s gets 4 seconds and a velocity of 1.5 m/s that way. Without
// speed or way the division would fail, so the course known before stays.
Course CourseTo(const Vec3& way, float speed, const Course& otherwise) {
    if (speed <= 0 || way == Zero) return otherwise;
    const float seconds = Length(way) / speed;
    return {way / seconds, seconds};
}

// At a corner of a way round a car, people turn where no driver expects it.
float LeewayBefore(const Vec3& corner, const Vec3& destination, float speed, float seconds) {
    // A corner less than 1 m from the destination counts as the end, not as a turn. At 1.5 m/s, a
    // corner 2.4 m away is 1.6 seconds off and gives 1.2; one 4.5 m away is 3 seconds off and
    // gives 0. Without speed, the seconds do not belong to this corner, so it gives 0 too.
    constexpr float SecondsBeforeCorner = 2, Leeway = 1.2f;
    const bool isLast = DistanceSquared(corner, destination) < 1;
    return !isLast && speed > 0 && seconds < SecondsBeforeCorner ? Leeway : 0;
}

bool IsCharacter(NpcType type) { return type == NpcType::Player || type == NpcType::Npc; }

}  // namespace

// Files every person by place, in view or not, alive or dead.
struct NpcHashMapSystem : System {
    Query<const NpcTypeComponent, const LocalTransform, Maybe<const StateComponent>, Maybe<const CircleColliderComponent>,
          Maybe<const FactionTypeComponent>, Maybe<const PedestrianMovementSettings>, Maybe<const DestinationComponent>,
          Maybe<const NavAgentSteeringComponent>, Maybe<const AntistuckDestinationComponent>, Maybe<const VelocityComponent>>
        people_;
    Setting<NpcCommonConfigReference> config_;
    MaybeSetting<TrafficNpcObstacleConfigReference> braking_;
    std::vector<NpcHashEntityComponent> found_;
    // NpcHashMap points to this member, so it is emptied by assignment and keeps its address.
    PeopleGrid filed_;

    void OnCreate() override { Entities().Add(Self(), NpcHashMap{.NpcMultiHashMap = &filed_}); }
    void OnStartRunning() override { found_.reserve(static_cast<size_t>(config_->NpcHashMapCapacity)); }
    void OnStopRunning() override { filed_ = {}; }  // the scene is gone, and its people with it

    void OnUpdate() override {
        // The size must be settled before the workers start: each writes to the slot of its own
        // index, and growth would move the slots under them.
        found_.resize(people_.Count());
        people_.Parallel([&](Step at, const NpcTypeComponent& npc, const LocalTransform& place, const StateComponent* state,
                             const CircleColliderComponent* collider, const FactionTypeComponent* faction,
                             const PedestrianMovementSettings* movement, const DestinationComponent* destination,
                             const NavAgentSteeringComponent* steering, const AntistuckDestinationComponent* stepsAway,
                             const VelocityComponent* velocity) {
            Course course = CourseOf(velocity);
            float leeway = 0;
            if (movement && destination && steering) {
                // A step out of a jam comes before the corner of a way round a car, and that
                // before the destination. Leeway is given for such corners alone.
                const bool roundsCar = !stepsAway && steering->HasSteeringTarget();
                const Vec3 aim = stepsAway   ? stepsAway->Destination
                                 : roundsCar ? steering->SteeringTargetValue
                                             : destination->Value;
                const float speed = movement->CurrentMovementSpeed;
                course = CourseTo(Flat(aim - place.Position), speed, course);
                if (roundsCar) leeway = LeewayBefore(aim, destination->Value, speed, course.Seconds);
            }
            // Built in place: a copy would be read in other pieces than it was written in, and has to wait for that.
            new (&found_[at.Index]) NpcHashEntityComponent{.Entity = at.Self,
                                                           .Position = place.Position,
                                                           .FactionType = faction ? faction->Value : FactionType::All,
                                                           .ColliderRadius = collider ? collider->Radius : 0,
                                                           .IsObstacle = IsObstacle(npc.Type, state),
                                                           .IsCharacter = IsCharacter(npc.Type),
                                                           .Sits = state && state->ActionState == ActionState::Sitting,
                                                           .Velocity = course.Velocity,
                                                           .SecondsToAim = course.Seconds,
                                                           .Leeway = leeway};
        });
        // Has to follow the parallel pass, since it reads all slots.
        filed_.File(found_);
    }

    // Without the traffic's setting everybody is an obstacle, and characters are in any case.
    // Others need a state that shares a flag with ObstacleActionStates; without a state component
    // they are none.
    bool IsObstacle(NpcType type, const StateComponent* state) const {
        if (!braking_ || IsCharacter(type)) return true;
        return state && HasAny(state->ActionState, static_cast<ActionState>(braking_->ObstacleActionStates));
    }
};
SYSTEM(NpcHashMapSystem).In<HashMapGroup>();

}  // namespace city
