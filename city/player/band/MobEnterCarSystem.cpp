#include "city/player/band/MobEnterCarSystem.h"

#include "city/core/Groups.h"
#include "city/npc/CarSlots.h"

namespace city {

namespace {

constexpr float DistanceToEnterCar = 0.7f;
constexpr float NewPathFromSQ = 0.2f;  // a car that has moved less needs no other path

Vec3 GetCarTargetPosition(const Vec3& target, const Vec3& position) { return target - Normalized(target - position); }

Vec2 WayTo(const Vec3& aim, const Vec3& position) {
    const Vec3 way = Normalized(Flat(aim - position));
    return {way.x, way.z};
}

}  // namespace

void MobEnterCarSystem::Initialize(PlayerActorTracker& playerTargetHandler) {
    playerTargetHandler_ = playerTargetHandler;
    Enabled = true;
}

void MobEnterCarSystem::OnUpdate() {
    if (players_.Count() != 1) return;
    Walk(Commands(CommandPoint::BeginSimulation), Entities().Get<LocalToWorld>(players_.Single()).Position);
    Seat();
}

void MobEnterCarSystem::Walk(CommandBuffer& commands, const Vec3& car) {
    walking_.Each([&](Entity member, const LocalToWorld& at, InputComponent& input, NavAgentComponent& agent,
                      const NavAgentSteeringComponent& steering) {
        const Vec3 position = Flat(at.Position), target = GetCarTargetPosition(car, position);
        input.MovingInput = WayTo(target, position);
        if (Distance(position, agent.PathEndPosition) <= DistanceToEnterCar) return commands.Add<NpcEnterCarTag>(member);
        if (DistanceSquared(agent.PathEndPosition, target) >= NewPathFromSQ) {
            agent.PathEndPosition = target;
            commands.Switch<UpdateNavTargetTag>(member, true);
        }
        if (steering.HasSteeringTarget()) input.MovingInput = WayTo(steering.SteeringTargetValue, position);
    });
}

// Who finds no seat is offered one again in each frame.
void MobEnterCarSystem::Seat() {
    SceneObject* actor = playerTargetHandler_ ? playerTargetHandler_->Actor() : nullptr;
    ICarSlots* seats = actor ? actor->Get<ICarSlots>() : nullptr;
    if (!seats) return;
    for (const Entity member : waiting_.Snapshot()) {
        SceneObject* object = Entities().Get<SceneObjectLink>(member).Object.Get();
        if (const auto* character = object ? object->Get<INpcIDProvider>() : nullptr)
            seats->EnterCar(character->ID(), object, /*driver=*/false);
    }
}

SYSTEM(MobEnterCarSystem).In<StructuralSystemGroup>();

}  // namespace city
