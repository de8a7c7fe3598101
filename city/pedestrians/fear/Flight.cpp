#include "city/pedestrians/fear/Flight.h"

#include "city/graph/Components.h"
#include "city/pedestrians/walking/NextNode.h"
#include "engine/base/Segments.h"

namespace city {

namespace {

constexpr float Straight = 0.1f;        // metres by which a way comes nearer that still counts as leading straight away
constexpr float Nearer = 1;             // metres, which do not count where no way leads straight away
constexpr float LeastClearance = 0.8f;  // of the distance at which somebody is: who would have to come nearer stays there

float DistanceTo(const ImpactTriggerData& fright, const Vec3& position) {
    return Flight::ClearanceOf(fright, position, position);
}

// Of somebody at such a distance from the nearest danger, on a way that comes so near to one.
bool IsWideEnough(float clearance, float here) { return clearance >= std::min(here - Nearer, LeastClearance * here); }

// All ways that keep so far from the danger are equally good: nobody crosses in front of a gun who can turn his back to it.
// Also right beside it one gets away.
float SafeClearance(float here) { return std::max(here - Straight, LeastClearance * here); }

// With or without a crosswalk.
bool LeadsOverRoad(const EntityManager& entities, Entity node, Entity neighbour) {
    const auto *from = entities.TryGet<const NodeLightSettingsComponent>(node),
               *to = entities.TryGet<const NodeLightSettingsComponent>(neighbour);
    return from && to && from->HasSameIndex(*to);
}

// How near one comes to a danger on the way to a neighbour. 0: nobody flees there. A house is a shelter.
float BerthOf(const EntityManager& entities, const ImpactTriggerData& fright, Entity node, Entity neighbour, const Vec3& from) {
    const auto* settings = entities.TryGet<const NodeSettingsComponent>(neighbour);
    const auto* to = entities.TryGet<const LocalToWorld>(neighbour);
    if (!settings || !to) return 0;
    if (settings->NodeType != PedestrianNodeType::Default && settings->NodeType != PedestrianNodeType::House) return 0;
    const float clearance = Flight::ClearanceOf(fright, from, to->Position);
    // Into the traffic only where there is no other way.
    const bool isRoad = PedestrianCheckTrafficLightUtils::MustWait(entities, node, neighbour);
    return isRoad ? std::min(clearance, LeastClearance * DistanceTo(fright, from)) : clearance;
}

float WidestBerthAt(const EntityManager& entities, const ImpactTriggerData& fright, Entity node, const Vec3& from) {
    float widest = 0;
    for (const NodeConnectionDataElement& way : entities.TryGet<NodeConnectionDataElement>(node))
        widest = std::max(widest, BerthOf(entities, fright, node, way.ConnectedEntity, from));
    return widest;
}

// Who is there already has to go on from there.
float ClearanceToEnd(const EntityManager& entities, const ImpactTriggerData& fright, const Vec3& position, const Vec3& end,
                     Entity node) {
    constexpr float There = 2;
    if (DistanceSquared(position, end) < There * There) return WidestBerthAt(entities, fright, node, position);
    return Flight::ClearanceOf(fright, position, end);
}

// From the danger, for somebody who has run so many metres towards a place, or has reached it.
float DistanceAfter(const ImpactTriggerData& fright, float metres, const Vec3& position, const Vec3& end) {
    const float length = Distance(position, end);
    return DistanceTo(fright, length > metres ? Lerp(position, end, metres / length) : end);
}

bool GetsAwayTowards(const ImpactTriggerData& fright, const Vec3& position, const Vec3& end) {
    constexpr float NextSteps = 3;  // metres
    return DistanceAfter(fright, NextSteps, position, end) > DistanceTo(fright, position) + Nearer;
}

}  // namespace

const ImpactTriggerData* Flight::FrightOf(const EntityManager& entities, Entity person) {
    return entities.IsOn<ScaryRunningTag>(person) ? entities.TryGet<const ImpactTriggerData>(person) : nullptr;
}

float Flight::ClearanceOf(const ImpactTriggerData& fright, const Vec3& from, const Vec3& to) {
    float least = INFINITY;
    for (const Vec3& danger : fright.Dangers()) least = std::min(least, DistanceToSegment(danger, from, to));
    return least;
}

Entity Flight::WayOn(const EntityManager& entities, const ImpactTriggerData& fright, Entity node, const Vec3& position,
                     uint32_t seed) {
    const auto ways = entities.TryGet<NodeConnectionDataElement>(node);
    const float here = DistanceTo(fright, position), safe = SafeClearance(here);
    Entity found;
    float widest = 0;
    for (size_t i = 0; i < ways.size(); ++i) {
        const Entity neighbour = ways[(seed + i) % ways.size()].ConnectedEntity;
        const float berth = std::min(BerthOf(entities, fright, node, neighbour, position), safe);
        if (berth > widest) found = neighbour, widest = berth;
    }
    return IsWideEnough(widest, here) ? found : Entity();
}

Flight::Choice Flight::OnLeg(const EntityManager& entities, const ImpactTriggerData& fright, const Vec3& position,
                             const DestinationComponent& leg, Pace pace) {
    const float here = DistanceTo(fright, position);
    const bool runs = pace == Pace::Runs;
    const float ahead = pace == Pace::Waits ? 0 : ClearanceToEnd(entities, fright, position, leg.Value, leg.DestinationNode);
    if (ahead > 0 && ahead >= here - (runs ? Nearer : Straight)) return Choice::GoOn;
    const float back = ClearanceToEnd(entities, fright, position, leg.PreviousDestination, leg.PreviuosDestinationNode);
    if (!runs && back > 0 && back >= here - Straight) return Choice::TurnBack;
    if (IsWideEnough(std::max(ahead, back), here)) return ahead >= back - Nearer ? Choice::GoOn : Choice::TurnBack;
    // Between two guns one still gets away from the nearer one.
    if (pace != Pace::Waits && GetsAwayTowards(fright, position, leg.Value)) return Choice::GoOn;
    return GetsAwayTowards(fright, position, leg.PreviousDestination) ? Choice::TurnBack : Choice::Stand;
}

Entity Flight::WayAcross(const EntityManager& entities, const ImpactTriggerData& fright, const Vec3& position, Entity node,
                         const std::function<bool(const Vec3&)>& isBarred) {
    constexpr size_t Most = 64;               // nodes
    constexpr float Farthest = 100;           // metres
    constexpr float Run = 10, Direct = 0.9f;  // metres, and the share of them by which somebody gets away who runs straight
    const float here = DistanceTo(fright, position);
    Entity found;
    float best = here + Nearer;
    // Breadth-first, and never over a road: what is left lies around the same lawn or block.
    std::vector<Entity> reached{node};
    for (size_t i = 0; i < reached.size() && best < here + Direct * Run; ++i) {
        const auto* settings = entities.TryGet<const NodeSettingsComponent>(reached[i]);
        const auto* place = entities.TryGet<const LocalToWorld>(reached[i]);
        if (!settings || !place || Distance(place->Position, position) > Farthest) continue;
        const float then = DistanceAfter(fright, Run, position, place->Position);
        if (settings->NodeType == PedestrianNodeType::Default && then > best &&
            IsWideEnough(ClearanceOf(fright, position, place->Position), here) && !isBarred(place->Position))
            found = reached[i], best = then;
        for (const NodeConnectionDataElement& way : entities.TryGet<NodeConnectionDataElement>(reached[i])) {
            const Entity next = way.ConnectedEntity;
            if (reached.size() < Most && std::ranges::find(reached, next) == reached.end() &&
                !LeadsOverRoad(entities, reached[i], next))
                reached.push_back(next);
        }
    }
    return found;
}

}  // namespace city
