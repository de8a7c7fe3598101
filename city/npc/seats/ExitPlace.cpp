#include "city/npc/seats/ExitPlace.h"

#include "city/core/HybridEntity.h"
#include "city/npc/CarSlots.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/World.h"
#include "engine/physics/Queries.h"

namespace city {

namespace {

constexpr float BodyRadius = 0.35f;

bool IsInCar(const EntityManager& entities, const Vec3& place) {
    constexpr float LongestCar = 20;
    const auto* cars = entities.TrySingle<CarHashMap>();
    return cars && cars->Cars->Near(place, LongestCar, [&](const CarHashEntityComponent& car) {
        const Vec3 way = Conjugate(car.Rotation) * (place - car.Position);
        return std::abs(way.x) < car.BoundsSize.x / 2 + BodyRadius && std::abs(way.z) < car.BoundsSize.z / 2 + BodyRadius;
    });
}

bool HasRoom(const Vec3& place) {
    constexpr float ChestHeight = 1;
    const World* world = World::FindDefault();
    return !SphereTouches(place + Up * ChestHeight, BodyRadius) && !(world && IsInCar(world->Entities(), place));
}

Vec3 SizeOf(const SceneObject& car) {
    const World* world = World::FindDefault();
    auto* entity = car.Get<IHybridEntityRef>();
    const auto* bounds = world && entity ? world->Entities().TryGet<BoundsComponent>(entity->RelatedEntity()) : nullptr;
    return bounds ? bounds->Size : Zero;
}

}  // namespace

RigidTransform FindExit(const CarSlot& seat) {
    RigidTransform own{seat.GetSpawnPosition(), seat.GetSpawnRotation()};
    const SceneObject* car = seat.CarParent.Get();
    if (!car) return own;
    own.Position.y = std::min(own.Position.y, car->Position().y);  // its wheels stand there, and nobody drops from the seat
    if (HasRoom(own.Position)) return own;

    constexpr float FromBumper = 0.8f;
    const Vec3 door = car->ToLocal(own.Position), inCar = car->ToLocal(seat.Owner().Position());
    const float end = SizeOf(*car).z / 2 + FromBumper;
    for (const Vec3& other : {Vec3(-door.x, door.y, door.z), Vec3(inCar.x, door.y, -end), Vec3(inCar.x, door.y, end)}) {
        const Vec3 place = car->ToWorld(other);
        if (HasRoom(place)) return {place, LookRotation(Flat(place - car->Position()))};
    }
    return own;
}

}  // namespace city
