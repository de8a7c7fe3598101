#include "city/player/band/MobEnterCarSystem.h"

#include "city/core/Groups.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Steering.h"

namespace city {

namespace {

constexpr float DistanceToEnterCar = 0.7f;
constexpr float NewPathFromSQ = 0.2f;  // a car that has moved less needs no other path

// Beside the car, on the side of who comes. From behind nobody gets near its middle.
Vec3 GetCarTargetPosition(const LocalToWorld& car, float width, const Vec3& position) {
    constexpr float FromCar = 0.5f, FromMiddle = 0.7f;
    const Vec3 way = Conjugate(car.Rotation) * (position - car.Position);
    const Vec3 door(std::copysign(width / 2 + FromCar, way.x), 0, std::clamp(way.z, -FromMiddle, FromMiddle));
    return Flat(car.Position + car.Rotation * door);
}

}  // namespace

void MobEnterCarSystem::Initialize(PlayerActorTracker& playerTargetHandler) {
    playerTargetHandler_ = playerTargetHandler;
    Enabled = true;
}

void MobEnterCarSystem::OnUpdate() {
    if (players_.Count() != 1) return;
    Walk(Commands(CommandPoint::BeginSimulation), players_.Single());
    Seat();
}

void MobEnterCarSystem::Walk(CommandBuffer& commands, Entity car) {
    const LocalToWorld place = Entities().Get<LocalToWorld>(car);
    const auto* bounds = Entities().TryGet<BoundsComponent>(car);
    const float width = bounds ? bounds->Size.x : 0;
    walking_.Each([&](Entity member, const LocalToWorld& at, InputComponent& input, NavAgentComponent& agent,
                      const NavAgentSteeringComponent& steering) {
        const Vec3 position = Flat(at.Position), target = GetCarTargetPosition(place, width, position);
        if (Distance(position, target) <= DistanceToEnterCar) {
            input.MovingInput = {};  // who finds no seat stays there
            return commands.Add<NpcEnterCarTag>(member);
        }
        input.MovingInput = InputTowards(position, target);
        if (DistanceSquared(agent.PathEndPosition, target) >= NewPathFromSQ) {
            agent.PathEndPosition = target;
            commands.Switch<UpdateNavTargetTag>(member, true);
        }
        if (steering.HasSteeringTarget()) input.MovingInput = InputTowards(position, steering.SteeringTargetValue);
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
