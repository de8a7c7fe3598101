#include "city/npc/seats/ExitPlace.h"

#include "city/core/Ground.h"
#include "city/core/HybridEntity.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Steering.h"
#include "engine/entities/World.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"

#include <glm/common.hpp>
#include <glm/vector_relational.hpp>

namespace city {

namespace {

constexpr float BodyRadius = 0.35f;

// Nor does anybody get out right before a car that comes along.
bool IsInCar(const EntityManager& entities, const Vec3& chest) {
    constexpr float SecondsToStop = 1.5f, Fastest = 20;  // m/s
    const auto* cars = entities.TrySingle<CarHashMap>();
    return cars && cars->Cars->Near(chest, LongestCar + Fastest * SecondsToStop, [&](const CarHashEntityComponent& other) {
        const CarHashEntityComponent car = SweptBy(other, SecondsToStop);
        const Vec3 half = car.BoundsSize / 2.0f;
        const Vec3 way = Conjugate(car.Rotation) * (chest - car.Position) - Vec3(0, half.y, 0);
        return glm::all(glm::lessThan(glm::abs(way), half + BodyRadius));
    });
}

// Some houses are hollow, so that a place behind their wall touches nothing. Nor does one behind the low wall at the sea.
bool HasRoom(const Vec3& place, const Vec3& middleOfCar) {
    constexpr float ChestHeight = 1;
    const World* world = World::FindDefault();
    const Vec3 chest = place + Up * ChestHeight;
    const QueryFilter walls{.Layers = Layers::MaskOf({"Default", "Post"}), .Triggers = false};
    return !SphereTouches(chest, BodyRadius) && !CastLine(middleOfCar + Up * ChestHeight, chest, walls) &&
           !(world && IsInCar(world->Entities(), chest));
}

Vec3 SizeOf(const SceneObject& car) {
    const World* world = World::FindDefault();
    auto* entity = car.Get<IHybridEntityRef>();
    const auto* bounds = world && entity ? world->Entities().TryGet<BoundsComponent>(entity->RelatedEntity()) : nullptr;
    return bounds ? bounds->Size : Zero;
}

// The height of the car's lowest corner, on whichever side it lies.
float LowestOf(const SceneObject& car) {
    const Vec3 half = SizeOf(car) / 2.0f;
    const float reach = std::abs(car.Right().y) * half.x + std::abs(car.Up().y) * half.y + std::abs(car.Forward().y) * half.z;
    return car.ToWorld({0, half.y, 0}).y - reach;
}

}  // namespace

RigidTransform FindExit(const CarSlot& seat) {
    RigidTransform own{seat.GetSpawnPosition(), seat.GetSpawnRotation()};
    const SceneObject* car = seat.CarParent.Get();
    if (!car) return own;
    // Nobody drops from the seat, or gets out into a slope.
    const float lowest = LowestOf(*car);
    const auto beside = [&](const Vec3& place) {
        const Vec3 ground = OnGround(place);
        return Vec3(ground.x, std::max(ground.y, lowest), ground.z);
    };
    own.Position = beside(own.Position);
    const Vec3 middle = beside(car->Position());
    if (HasRoom(own.Position, middle)) return own;

    Vec3 otherDoor = car->ToLocal(own.Position);
    otherDoor.x = -otherDoor.x;
    std::vector<Vec3> places{beside(car->ToWorld(otherDoor))};
    const float nearest = SizeOf(*car).z / 2 + 0.8f;
    for (float distance = nearest; distance < nearest + 6; ++distance) {
        for (float angle = 0; angle < 360; angle += 30)
            places.push_back(beside(middle + AngleAxis(angle, Up) * car->Forward() * distance));
    }
    for (const Vec3& place : places)
        if (HasRoom(place, middle)) return {place, LookRotation(Flat(place - middle))};
    return own;
}

}  // namespace city
