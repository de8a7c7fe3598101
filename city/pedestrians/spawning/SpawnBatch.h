#pragma once

#include "city/pedestrians/PedestrianInitUtils.h"

#include <map>

namespace city {

// Finds places for a number of new pedestrians, one after the other, each between a node and one of its neighbours.
class SpawnBatch {
public:
    // `nodes` are those at which people may appear now.
    SpawnBatch(const EntityManager& entities, CommandBuffer& commands, Entity prefab, const PedestrianSettings& settings,
               std::vector<Entity> nodes);

    void AllowGroups(const TalkSpawnSettings& talk, double now);
    // All start at `start`, or each at any of the nodes. For whom no place is found, one fewer appears.
    void Add(int count, Entity start = {});

private:
    struct Leg {
        Entity From, To;
    };

    int DrawGroupSize(uint32_t seed, int remaining) const;
    Entity DrawStart(uint32_t seed) const;
    Entity DrawDestination(Entity start, uint32_t seed, bool isGroup) const;
    bool MayLeadTo(Entity start, Entity candidate, bool isGroup) const;
    bool IsOrdinary(Entity node) const;
    bool HasRoom(Entity node) const;

    SpawnParams Place(Entity pedestrian, Leg leg, uint32_t seed, bool isGroup);
    Vec3 OutOfTheWay(Leg leg) const;  // zero: nothing tells
    Vec3 DrawGroupCenter(Leg leg, uint32_t seed) const;
    void AddGroup(Leg leg, uint32_t seed, int size);

    const EntityManager& entities_;
    CommandBuffer& commands_;
    const Entity prefab_;
    const PedestrianSettings& settings_;
    const std::vector<Entity> nodes_;
    std::vector<bool> isListed_;        // by the index of an entity: it is one of `nodes_`
    std::map<Entity, int> takenSeats_;  // that were promised in this batch
    TalkSpawnSettings talk_;
    double now_ = 0;
    std::vector<uint32_t> seeds_;  // one for each pedestrian
    size_t talkers_ = 0;
    std::map<Entity, std::vector<Wearer>> newcomers_;  // by both ends of their first leg
};

}  // namespace city
