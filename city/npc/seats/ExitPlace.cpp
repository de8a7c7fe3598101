#include "city/npc/seats/ExitPlace.h"

#include "city/core/HybridEntity.h"
#include "city/npc/CarSlots.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/World.h"
#include "engine/physics/Queries.h"

#include <glm/common.hpp>
#include <glm/vector_relational.hpp>

namespace city {

namespace {

constexpr float BodyRadius = 0.35f;

bool IsInCar(const EntityManager& entities, const Vec3& chest) {
    constexpr float LongestCar = 20;
    const auto* cars = entities.TrySingle<CarHashMap>();
    return cars && cars->Cars->Near(chest, LongestCar, [&](const CarHashEntityComponent& car) {
        const Vec3 half = car.BoundsSize / 2.0f;
        const Vec3 way = Conjugate(car.Rotation) * (chest - car.Position) - Vec3(0, half.y, 0);
        return glm::all(glm::lessThan(glm::abs(way), half + BodyRadius));
    });
}

bool HasRoom(const Vec3& place) {
    constexpr float ChestHeight = 1;
    const World* world = World::FindDefault();
    const Vec3 chest = place + Up * ChestHeight;
    return !SphereTouches(chest, BodyRadius) && !(world && IsInCar(world->Entities(), chest));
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
