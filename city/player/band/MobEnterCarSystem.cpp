/*
 * Each update first seats those who have reached the car, then either frees everybody, if there is
 * no car or no free slot, or walks the others on. Walk only records its tags in a command buffer,
 * so whoever arrives is seated in a later update.
 */
#include "city/player/band/MobEnterCarSystem.h"

#include "city/core/Groups.h"
#include "city/npc/CarSlots.h"

namespace city {

namespace {

constexpr float DistanceToEnterCar = 0.7f;
constexpr float NearCar = 2.5f;        // from there gets in whom something keeps from its door
// In square metres, so the car must have moved about 0.45 m.
constexpr float NewPathFromSQ = 0.2f;  // a car that has moved less needs no other path

// Beside the car, on the side of who comes. From behind nobody gets near its middle.
Vec3 GetCarTargetPosition(const LocalToWorld& car, float width, const Vec3& position) {
    constexpr float FromCar = 0.5f, FromMiddle = 0.7f;
    // The inverse rotation gives the place as the car sees it: x across, z along.
    const Vec3 way = Conjugate(car.Rotation) * (position - car.Position);
    // For a car 2 m wide and somebody at x = 3, z = -4, this gives x = 1.5 and z = -0.7.
    const Vec3 door(std::copysign(width / 2 + FromCar, way.x), 0, std::clamp(way.z, -FromMiddle, FromMiddle));
    return car.Position + car.Rotation * door;
}

}  // namespace

void MobEnterCarSystem::Initialize(PlayerActorTracker& playerTargetHandler) {
    playerTargetHandler_ = playerTargetHandler;
    Enabled = true;
}

void MobEnterCarSystem::OnUpdate() {
    // Single() below relies on there being exactly one.
    if (players_.Count() != 1) return;
    const SceneObject* actor = playerTargetHandler_ ? playerTargetHandler_->Actor() : nullptr;
    ICarSlots* seats = actor ? actor->Get<ICarSlots>() : nullptr;
    // Seating goes before the check for slots, so that whoever has arrived gets his chance at the
    // last one before the rest are let go.
    if (seats) Seat(*seats);
    if (!seats || !seats->HasSlots()) return SetFree();
    Walk(Commands(CommandPoint::BeginSimulation), players_.Single());
}

void MobEnterCarSystem::Walk(CommandBuffer& commands, Entity car) {
    const LocalToWorld place = Entities().Get<LocalToWorld>(car);
    const auto* bounds = Entities().TryGet<BoundsComponent>(car);
    const float width = bounds ? bounds->Size.x : 0;
    walking_.Each([&](Entity member, const LocalToWorld& at, const CircleColliderComponent& collider, InputComponent& input,
                      NavAgentComponent& agent, const NavAgentSteeringComponent& steering, const HeadwayComponent& headway,
                      Elements<NavWaypointElement> path) {
        // Clearing it first also makes those stand still who leave this function early.
        input = {};  // who was shooting has other things to do
        const Vec3 position = at.Position, target = GetCarTargetPosition(place, width, position);
        const float distance = Length(Flat(target - position));
        if (distance <= DistanceToEnterCar || (distance <= NearCar && headway.Rests > 0))
            return commands.Add<NpcEnterCarTag>(member);
        // `target` moves with the car, so this is checked anew in each update, but a path is asked
        // for only after a real change.
        if (DistanceSquared(agent.PathEndPosition, target) >= NewPathFromSQ) {
            agent.PathEndPosition = target;
            commands.Switch<UpdateNavTargetTag>(member, true);
        }
        const Vec3 next = steering.HasSteeringTarget() ? steering.SteeringTargetValue : target;
        input.MovingInput = InputAlongPath(*cars_->Cars, *config_, position, next, path, collider.Radius);
        // No input this near means that the way is blocked, so he gets in from where he is.
        if (input.MovingInput == Vec2(0) && distance <= NearCar) commands.Add<NpcEnterCarTag>(member);
    });
}

void MobEnterCarSystem::Seat(ICarSlots& seats) {
    // A snapshot, since getting in may change the entities that the query runs over.
    for (const Entity member : waiting_.Snapshot()) {
        SceneObject* object = Entities().Get<SceneObjectLink>(member).Object.Get();
        if (const auto* character = object ? object->Get<INpcIDProvider>() : nullptr)
            seats.EnterCar(character->ID(), object, /*driver=*/false);
    }
}

void MobEnterCarSystem::SetFree() {
    // Here too the loop changes what the query matches. A member may carry just one of the two
    // tags, so both are taken off.
    for (const Entity member : called_.Snapshot()) {
        Entities().Remove<NpcShouldEnterCarTag>(member);
        Entities().Remove<NpcEnterCarTag>(member);
    }
}

SYSTEM(MobEnterCarSystem).In<StructuralSystemGroup>();

}  // namespace city
