#pragma once

#include "city/graph/Components.h"
#include "city/pedestrians/Configs.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/base/Random.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"

// Where a pedestrian goes next. All of it only reads the world, so parallel loops may ask.
namespace city {

// The k-th generator that is derived from a seed is made from seed + k * SeedStep.
inline constexpr uint32_t SeedStep = 1337;

// The first draw of a generator is its state, so one that starts from a plain seed skips that.
inline RandomGenerator GeneratorFrom(uint32_t seed) {
    RandomGenerator random(seed);
    random.NextUInt();
    return random;
}

namespace PedestrianNodeEntityUtils {

inline constexpr int AttemptCount = 10;

// One of the connections, by their weights, or evenly when `sumWeight` is not positive. It avoids nodes that are full, not
// loaded or to be ignored, but is one of these when nothing else was found, and may then be null.
Entity GetRandomDestinationEntity(const EntityManager& entities, std::span<const NodeConnectionDataElement> connections,
                                  uint32_t sourceSeed, float sumWeight, Entity ignoreEntity = {});

}  // namespace PedestrianNodeEntityUtils

namespace DestinationNodeUtils {

// The point of a node that somebody aims at.
Vec3 GetDestination(RandomGenerator random, const NodeSettingsComponent& node, const LocalToWorld& place);
Vec3 GetDestination(RandomGenerator random, const EntityManager& entities, Entity node);

}  // namespace DestinationNodeUtils

namespace PedestrianCheckTrafficLightUtils {

// Whether a light holds those who want to cross. The end of green is for those who are on the road, and for cars that turn. A
// light that does not work holds nobody.
bool Holds(const EntityManager& entities, Entity light);

// Whether the way from one node to the next leads over a road, and whether a light holds one there.
bool IsCrosswalk(const EntityManager& entities, Entity from, Entity to);
bool MustWait(const EntityManager& entities, Entity from, Entity to);
// Whether one waits at a crosswalk without a light, for a car that has stood for people long enough.
bool LetsCarPass(const EntityManager& entities, const CarGrid* cars, Entity from, Entity to);

// Notes the lights of a new leg, and asks to walk, cross or wait. People who are refused turn back.
void Process(const EntityManager& entities, const CarGrid* cars, DestinationComponent& destination, NextStateComponent& next);
// Crossing or walking, whatever the lights show.
ActionState GetCrossingState(const EntityManager& entities, const DestinationComponent& destination);

}  // namespace PedestrianCheckTrafficLightUtils

// Sends a pedestrian from the node that it has reached to a neighbour, or back when it finds none. Who is in danger goes where
// the way leads away from it, and stands when there is none.
void ChooseNextNode(const EntityManager& entities, const CarGrid* cars, const DestinationConfig& config, uint32_t seed,
                    Entity person, DestinationComponent& destination, NextStateComponent& next);
// The same with a given node.
void SetNewDestination(const EntityManager& entities, const CarGrid* cars, RandomGenerator random, Entity node,
                       DestinationComponent& destination, NextStateComponent& next);
// Back to where it came from. Unlike SwapBack alone, it keeps to the reach of that node, so nobody cuts a corner there.
void TurnBack(const EntityManager& entities, DestinationComponent& destination);

}  // namespace city
