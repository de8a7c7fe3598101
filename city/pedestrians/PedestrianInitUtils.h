#pragma once

#include "city/pedestrians/Configs.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/Transforms.h"

#include <optional>
#include <span>

namespace engine {
class World;
}

// What a pedestrian begins with. All changes but those of Refresh happen when the commands are played.
namespace city {

struct SpawnParams {
    LocalTransform Place;
    DestinationComponent Destination;
    uint32_t Seed = 0;        // of its speeds, and of its skin if that is left open
    std::optional<int> Skin;  // an index
    bool OnCrosswalk = false;
};

struct Wearer {
    Vec3 Position;
    int Skin;
};

namespace PedestrianInitUtils {

// Sets up a copy of the template. The members of a group share their parameters, and differ in their skins.
void Initialize(CommandBuffer& commands, Entity pedestrian, const SpawnParams& params, const PedestrianSettings& settings,
                int groupIndex = 0);
// Whether a car stands on a place or so near it. A player may have left it on the pavement or before a door, and it would be
// the death of whoever appears under it.
bool HasCarOn(const EntityManager& entities, const Vec3& place, float reach);
// A skin that nobody around wears, where there is a choice. `newcomers` are those who are about to appear, too.
int DrawSkin(const EntityManager& entities, std::span<const Wearer> newcomers, const Vec3& place, uint32_t seed,
             const PedestrianSettings& settings);
// Gives all who walk already the speeds, health and radius of new settings.
void Refresh(EntityManager& entities, const PedestrianSettings& settings);

void InitTalkState(CommandBuffer& commands, Entity pedestrian, double stopTime);
void InitTalkState(CommandBuffer& commands, Entity pedestrian, double stopTime, const LocalTransform& place);
// Gives whether it was talking, and so has been asked to walk on.
bool DisableTalkState(CommandBuffer& commands, Entity pedestrian, const StateComponent& state, NextStateComponent& next);

// Passengers come on top of the people whom a city keeps, but they may not be more than a quarter of those.
bool HasRoomForPassengers(EntityManager& entities);

}  // namespace PedestrianInitUtils

namespace ParkingSpawnHelper {

struct ParkingSpawnData {
    uint32_t Seed = 0;
    Entity SpawnPointEntity;                  // a pedestrian node
    std::optional<Vec3> CustomSpawnPosition;  // none: that of the node
    std::optional<Vec3> Past;                 // a place that he passes on his way
};

// Somebody gets out of a vehicle, and walks to a neighbour of the node. Null in a scene without people, and for a node that is
// not loaded.
Entity Spawn(CommandBuffer& commands, const EntityManager& entities, const ParkingSpawnData& data);

// On the driver's side, in the street. The car still has its driver's tag.
void PutOutDriver(CommandBuffer& commands, World& world, Entity car);

}  // namespace ParkingSpawnHelper

namespace TalkPeopleSpawnHelper {

inline constexpr float GroupRadius = 1;  // metres

// Where on the ground a member of a talking group stands, facing its centre: the first two opposite each other along the
// group's angle, in degrees, the next two across it.
LocalTransform GetSpawnPosition(const EntityManager& entities, int memberIndex, int groupAngle, const Vec3& center,
                                uint32_t seed);

}  // namespace TalkPeopleSpawnHelper

}  // namespace city
