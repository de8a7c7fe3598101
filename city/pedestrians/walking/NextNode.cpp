#include "city/pedestrians/walking/NextNode.h"

#include "city/graph/LightCycle.h"
#include "city/pedestrians/StateExtensions.h"
#include "city/pedestrians/fear/Flight.h"
#include "city/traffic/Components.h"
#include "city/utility/BriselMathematicsExtension.h"

namespace city {

namespace {

Entity DrawConnection(std::span<const NodeConnectionDataElement> connections, RandomGenerator random, float sumWeight) {
    if (!(sumWeight > 0)) return connections[random.NextInt(0, static_cast<int>(connections.size()))].ConnectedEntity;
    const float drawn = random.NextFloat(0, sumWeight);
    const auto found = std::ranges::find_if(connections, [&](const auto& connection) { return connection.SumWeight >= drawn; });
    return found == connections.end() ? Entity() : found->ConnectedEntity;
}

NodeLightSettingsComponent LightOf(const EntityManager& entities, Entity node) {
    const auto* light = entities.TryGet<const NodeLightSettingsComponent>(node);
    return light ? *light : NodeLightSettingsComponent();
}

Entity NextNodeOf(const EntityManager& entities, const DestinationConfig& config, uint32_t seed,
                  const DestinationComponent& destination) {
    const Entity here = destination.DestinationNode, before = destination.PreviuosDestinationNode;
    const auto* node = entities.TryGet<const NodeSettingsComponent>(here);
    if (!node) return {};
    if (!entities.Has<NodeConnectionDataElement>(here)) return before;
    const auto connections = entities.TryGet<NodeConnectionDataElement>(here);
    if (connections.empty()) return here;
    return PedestrianNodeEntityUtils::GetRandomDestinationEntity(entities, connections, seed, node->SumWeight,
                                                                 config.IgnorePreviousDst ? before : Entity());
}

}  // namespace

Entity PedestrianNodeEntityUtils::GetRandomDestinationEntity(const EntityManager& entities,
                                                             std::span<const NodeConnectionDataElement> connections,
                                                             uint32_t sourceSeed, float sumWeight, Entity ignoreEntity) {
    if (connections.empty()) return {};
    if (connections.size() == 1) return connections.front().ConnectedEntity;
    for (uint32_t attempt = 0; attempt < AttemptCount; ++attempt) {
        const Entity candidate = DrawConnection(connections, GeneratorFrom(sourceSeed + attempt * SeedStep), sumWeight);
        const auto* places = entities.TryGet<const NodeCapacityComponent>(candidate);
        if (candidate != ignoreEntity && places && places->IsAvailable()) return candidate;
    }
    const auto seed = static_cast<int32_t>(sourceSeed);
    return connections[seed == INT32_MIN ? 0 : static_cast<size_t>(std::abs(seed)) % connections.size()].ConnectedEntity;
}

Vec3 DestinationNodeUtils::GetDestination(RandomGenerator random, const NodeSettingsComponent& node,
                                          const LocalToWorld& place) {
    using namespace BriselMathematicsExtension;
    if (!node.HasMovementRandomOffset) return place.Position;
    // Despite its name, a circle is a square that reaches the whole width to every side.
    if (node.NodeShapeType == NodeShapeType::Circle)
        return RandomPointInBox(place.Position, 2 * node.MaxPathWidth * Vec3(1, 0, 1), random);
    return GetRandomPointInRectangle(random, place.Position, place.Rotation, node.MaxPathWidth, node.Height);
}

Vec3 DestinationNodeUtils::GetDestination(RandomGenerator random, const EntityManager& entities, Entity node) {
    return GetDestination(random, entities.Get<const NodeSettingsComponent>(node), entities.Get<const LocalToWorld>(node));
}

bool PedestrianCheckTrafficLightUtils::Holds(const EntityManager& entities, Entity light) {
    const LightState state = LightCycle::StateForPeople(entities, light);
    return state != LightState::Green && state != LightState::Uninitialized;
}

bool PedestrianCheckTrafficLightUtils::IsCrosswalk(const EntityManager& entities, Entity from, Entity to) {
    return LightOf(entities, from).IsCrosswalk(LightOf(entities, to));
}

bool PedestrianCheckTrafficLightUtils::MustWait(const EntityManager& entities, Entity from, Entity to) {
    return IsCrosswalk(entities, from, to) && Holds(entities, LightOf(entities, from).LightEntity);
}

bool PedestrianCheckTrafficLightUtils::LetsCarPass(const EntityManager& entities, const CarGrid* cars, Entity from, Entity to) {
    constexpr float Near = 10;  // metres from the middle of the crosswalk
    const auto *start = entities.TryGet<const LocalToWorld>(from), *end = entities.TryGet<const LocalToWorld>(to);
    const bool mayGo = cars && start && end && IsCrosswalk(entities, from, to) &&
                       LightCycle::StateForPeople(entities, LightOf(entities, from).LightEntity) == LightState::Uninitialized;
    return mayGo && cars->Near((start->Position + end->Position) * 0.5f, Near, [&](const CarHashEntityComponent& car) {
        const auto* people = entities.TryGet<const TrafficNpcObstacleComponent>(car.Entity);
        return people && people->IsLetPass();
    });
}

void PedestrianCheckTrafficLightUtils::Process(const EntityManager& entities, const CarGrid* cars,
                                               DestinationComponent& destination, NextStateComponent& next) {
    const NodeLightSettingsComponent from = LightOf(entities, destination.PreviuosDestinationNode);
    const NodeLightSettingsComponent to = LightOf(entities, destination.DestinationNode);
    destination.PreviousLightEntity = from.LightEntity;
    destination.DestinationLightEntity = to.LightEntity;

    const auto waits = [&] {
        return Holds(entities, from.LightEntity) ||
               LetsCarPass(entities, cars, destination.PreviuosDestinationNode, destination.DestinationNode);
    };
    const ActionState state = !from.IsCrosswalk(to) ? ActionState::MovingToNextTargetPoint
                              : waits()             ? ActionState::WaitForGreenLight
                                                    : ActionState::CrossingTheRoad;
    StateExtensions::TryToSetNextState(next, state, destination);
}

ActionState PedestrianCheckTrafficLightUtils::GetCrossingState(const EntityManager& entities,
                                                               const DestinationComponent& destination) {
    const bool crosses =
        LightOf(entities, destination.DestinationNode).HasSameIndex(LightOf(entities, destination.PreviuosDestinationNode));
    return crosses ? ActionState::CrossingTheRoad : ActionState::MovingToNextTargetPoint;
}

void ChooseNextNode(const EntityManager& entities, const CarGrid* cars, const DestinationConfig& config, uint32_t seed,
                    Entity person, DestinationComponent& destination, NextStateComponent& next) {
    const ImpactTriggerData* fright = Flight::FrightOf(entities, person);
    const bool flees = fright && entities.Has<NodeConnectionDataElement>(destination.DestinationNode);
    const Entity node = flees ? Flight::WayOn(entities, *fright, destination.DestinationNode,
                                              entities.Get<const LocalTransform>(person).Position, seed)
                              : NextNodeOf(entities, config, seed, destination);
    if (flees && !node) return StateExtensions::StopRunning(next);
    if (entities.Has<NodeSettingsComponent>(node))
        SetNewDestination(entities, cars, GeneratorFrom(seed), node, destination, next);
    else destination = destination.SwapBack();
}

void SetNewDestination(const EntityManager& entities, const CarGrid* cars, RandomGenerator random, Entity node,
                       DestinationComponent& destination, NextStateComponent& next) {
    destination.PreviuosDestinationNode = std::exchange(destination.DestinationNode, node);
    destination.PreviousDestination =
        std::exchange(destination.Value, DestinationNodeUtils::GetDestination(random, entities, node));
    destination.SetCustomAchieveDistance(entities.Get<const NodeSettingsComponent>(node).CustomAchieveDistance);
    PedestrianCheckTrafficLightUtils::Process(entities, cars, destination, next);
}

void TurnBack(const EntityManager& entities, DestinationComponent& destination) {
    destination = destination.SwapBack();
    const auto* node = entities.TryGet<const NodeSettingsComponent>(destination.DestinationNode);
    if (node) destination.SetCustomAchieveDistance(node->CustomAchieveDistance);
}

}  // namespace city
