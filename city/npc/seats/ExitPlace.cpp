#include "city/npc/seats/ExitPlace.h"

#include "city/core/Ground.h"
#include "city/core/HybridEntity.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Steering.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/World.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"

#include <glm/common.hpp>
#include <glm/vector_relational.hpp>

namespace city {

namespace {

constexpr float BodyRadius = 0.35f, ChestHeight = 1;  // metres

// Whether a car stands there, or comes there within so many seconds.
bool IsInCar(const Vec3& chest, float seconds) {
    constexpr float Fastest = 20;  // m/s
    const World* world = World::FindDefault();
    const auto* cars = world ? world->Entities().TrySingle<CarHashMap>() : nullptr;
    return cars && cars->Cars->Near(chest, LongestCar + Fastest * seconds, [&](const CarHashEntityComponent& other) {
        const CarHashEntityComponent car = SweptBy(other, seconds);
        const Vec3 half = car.BoundsSize / 2.0f;
        const Vec3 way = Conjugate(car.Rotation) * (chest - car.Position) - Vec3(0, half.y, 0);
        return glm::all(glm::lessThan(glm::abs(way), half + BodyRadius));
    });
}

// Some houses are hollow, so that a place behind their wall touches nothing. Nor does one behind the low wall at the sea.
bool HasRoom(const Vec3& place, const Vec3& middleOfCar) {
    constexpr float ToStop = 1.5f;  // seconds: nobody gets out right before a car that comes along
    const Vec3 chest = place + Up * ChestHeight;
    const QueryFilter walls{.Layers = Layers::MaskOf({"Default", "Post"}), .Triggers = false};
    return !SphereTouches(chest, BodyRadius) && !CastLine(middleOfCar + Up * ChestHeight, chest, walls) &&
           !IsInCar(chest, ToStop);
}

// Between two cars, or at a wall, one may have room and still be caught, which is deadly if one of them burns.
bool IsHemmedIn(const Vec3& place, const Vec3& alongCar) {
    constexpr float Away = 3, Step = 0.5f;  // metres
    constexpr int Ways = 12, Fewest = 4;
    int free = 0;
    for (int way = 0; way < Ways; ++way) {
        const Vec3 direction = AngleAxis(360.0f * static_cast<float>(way) / Ways, Up) * alongCar;
        float distance = Step;
        const auto isFree = [&] {
            const Vec3 chest = OnGround(place + direction * distance) + Up * ChestHeight;
            return !SphereTouches(chest, BodyRadius) && !IsInCar(chest, /*seconds=*/0);
        };
        while (distance <= Away && isFree()) distance += Step;
        free += distance > Away;
    }
    return free < Fewest;
}

Vec3 SizeOf(const SceneObject& car) {
    const World* world = World::FindDefault();
    const auto* bounds = world ? world->Entities().TryGet<BoundsComponent>(EntityOf(car)) : nullptr;
    return bounds ? bounds->Size : Zero;
}

bool WillBurst(const SceneObject& car) {
    const World* world = World::FindDefault();
    return world && city::WillBurst(world->Entities(), EntityOf(car));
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
    const Vec3 along = NormalizedSafe(Flat(car->Forward()));
    if (HasRoom(own.Position, middle) && !IsHemmedIn(own.Position, along)) return own;

    Vec3 otherDoor = car->ToLocal(own.Position);
    otherDoor.x = -otherDoor.x;
    std::vector<Vec3> places{own.Position, beside(car->ToWorld(otherDoor))};
    const size_t doors = places.size();
    const float nearest = SizeOf(*car).z / 2 + 0.8f;
    for (float distance = nearest; distance < nearest + 6; ++distance) {
        for (float angle = 0; angle < 360; angle += 30)
            places.push_back(beside(middle + AngleAxis(angle, Up) * car->Forward() * distance));
    }
    // Only a fire drives people farther than to the other door.
    const auto first = places.begin(), last = places.end(), farthest = WillBurst(*car) ? last : first + doors;
    const auto hasRoom = [&](const Vec3& place) { return HasRoom(place, middle); };
    auto found = std::find_if(first, farthest, [&](const Vec3& place) { return hasRoom(place) && !IsHemmedIn(place, along); });
    if (found == farthest) found = std::find_if(first, last, hasRoom);
    return found == first || found == last ? own : RigidTransform{*found, LookRotation(Flat(*found - middle))};
}

}  // namespace city
