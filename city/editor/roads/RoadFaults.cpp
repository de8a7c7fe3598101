#include "city/editor/roads/RoadFaults.h"

#include "city/editor/transport/CarParks.h"
#include "city/editor/transport/LinePen.h"
#include "city/graph/LightTriggers.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/run/CityBuilder.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <cctype>

namespace city {

// The number in an object's path changes when another object of the same name goes.
static std::string WithoutNumbers(const std::string& text) {
    std::string rest;
    bool isNumber = false;
    for (const char c : text) {
        isNumber = c == '#' || (isNumber && std::isdigit(static_cast<unsigned char>(c)));
        if (!isNumber) rest += c;
    }
    return rest;
}

// Nobody turns to an open arm of a junction, which is left over if it was there for a street or has lost one. Any other arm may
// still get its first street.
static bool WaitsForStreet(const TrafficNode& arm) { return !arm.goesWithStreet && !arm.hasLostStreet; }

// Cars vanish at the open end of a street, unless it is a stop.
static void WarnOfDeadEnds(const RoadSegmentCreator& segment) {
    const bool isStreet = segment.Arms().size() < 3;
    for (const Ref<TrafficNode>& node : segment.createdTrafficNodes) {
        if (!node || !(node->lanes.empty() || node->externalLanes.empty())) continue;
        const bool canBeOne = segment.IsParkingPlace(*node) || !WaitsForStreet(*node) ||
                              (isStreet && node->trafficNodeType != TrafficNodeType::Default);
        if (canBeOne && !NeighbourOf(*node)) node->WarnOfDeadEnd();
    }
}

static void WarnOfLightTriggers(const Stage& stage) {
    for (const TrafficNode* node : stage.FindAll<TrafficNode>()) {
        if (node->trafficNodeType != TrafficNodeType::TriggerLight) continue;
        const auto* trigger = node->Owner().Get<TrafficNodeLightTriggerAuthoring>();
        if (trigger && trigger->sourceLight && !trigger->relatedLights.empty()) continue;
        const Vec3 place = node->Owner().Position();
        Log::Warning("No light changes for cars at {} at {:.0f}, {:.0f}. {}, or choose another type.", PathInScene(*node),
                     place.x, place.z,
                     trigger ? "\"Take the lights of the crossroad\" there"
                             : "Give it the component \"TrafficNodeLightTriggerAuthoring\"");
    }
}

// Towns are played in such a scene, and its streets lie wherever they bring none.
static void WarnOfPlannedCity(const Stage& stage) {
    const auto* city = stage.FindFirst<CityBuilder>();
    const auto* segment = stage.FindFirst<RoadSegment>();
    if (!city || !city->plan || !segment) return;
    const std::string name = city->Owner().GetScene()->Name();
    if (city->plan->HasGrid()) {
        Log::Information(
            "Whoever plays {} finds these streets in place of those that its plan lays. Draw a town in a scene of its own, such as "
            "Mine/Town.",
            name);
    } else {
        Log::Warning("Nobody finds these streets in {}: its plan takes those of {}. Change them there.", name,
                     city->plan->RoadsFile);
    }
}

void RoadFaults::TellAll(const Stage& stage) {
    WarnOfPlannedCity(stage);
    for (const RoadParent* roads : stage.FindAll<RoadParent>()) {
        roads->WarnOfCrossings();
        roads->WarnOfTraps();
        roads->WarnOfThingsOnLanes();
        for (const auto* segment : roads->Owner().GetAllInChildren<RoadSegmentCreator>()) WarnOfDeadEnds(*segment);
    }
    for (TrafficLightCrossroad* crossroad : stage.FindAll<TrafficLightCrossroad>()) crossroad->CheckOwnTimings();
    WarnOfLightTriggers(stage);
    WarnOfCarParks(stage);
    WarnOfVehicles(stage);
}

void TellOfOpenEnd(const TrafficNode& end) {
    const std::string segment = PathInScene(*Ref(end.Owner().GetInParents<RoadSegmentCreator>()));
    const Vec3 place = end.Owner().Position();
    if (end.HasLeftLanes()) {
        Log::Information("{} leads nowhere now: cars vanish at {:.0f}, {:.0f}. Lead it on, or delete it.", segment, place.x,
                         place.z);
    } else {
        Log::Information("{} has lost the street before it: no cars come to {:.0f}, {:.0f}. Lead one there, or delete it.",
                         segment, place.x, place.z);
    }
}

// A drawn street may end anywhere, but nobody wants half a corner.
static void WarnOfOpenCorner(const RoadSegmentCreator& corner) {
    const std::vector<TrafficNode*> ends = corner.Arms();
    if (ends.size() != 2 || corner.drawnStreet.CustomPath() || corner.HasParkingPlaces()) return;
    for (const int end : {0, 1})
        if (!NeighbourOf(*ends[end]) && NeighbourOf(*ends[1 - end])) TellOfOpenEnd(*ends[end]);
}

// Whether "Connect and bake" lays a street to it.
static bool FacesStreet(const RoadSegmentCreator& junction) {
    const auto* roads = junction.Owner().GetInParents<RoadParent>();
    return roads && std::ranges::any_of(junction.Arms(), [&](const TrafficNode* arm) {
               return arm->FindNodeToJoin(
                   {.MultiAngleRaycast = roads->multiAngleRaycast, .MaxConnectionLength = roads->castDistance});
           });
}

void WarnOfJunctionsWithoutStreets(const Stage& stage) {
    for (const RoadSegmentCreator* junction : stage.FindAll<RoadSegmentCreator>()) {
        if (junction->Arms().size() < 3 || !IsWithoutStreets(*junction)) continue;
        Log::Warning("No cars come to {}: no street leads there. {}", PathInScene(*junction),
                     FacesStreet(*junction) ? "\"Connect and bake\" lays one." : "Drag it onto a street, or draw one to it.");
    }
}

static void WarnOfArmsWithoutStreet(const RoadSegmentCreator& junction) {
    const std::vector<TrafficNode*> arms = junction.Arms();
    if (arms.size() < 3 || IsWithoutStreets(junction)) return;
    for (const TrafficNode* arm : arms)
        if (WaitsForStreet(*arm) && !NeighbourOf(*arm)) arm->WarnOfDeadEnd();
}

// What comes last is shown first: half a corner is rarely wanted, and an open arm may be.
void RoadFaults::TellUnfinished(const Stage& stage) {
    WarnOfEmptyLines(stage);
    WarnOfJunctionsWithoutStreets(stage);
    const std::vector<RoadSegmentCreator*> segments = stage.FindAll<RoadSegmentCreator>();
    for (const RoadSegmentCreator* junction : segments) WarnOfArmsWithoutStreet(*junction);
    for (const RoadSegmentCreator* corner : segments) WarnOfOpenCorner(*corner);
    for (const PedestrianNode* node : stage.FindAll<PedestrianNode>()) {
        using enum PedestrianNodeType;
        bool isJoined = node->pedestrianNodeType != Default && node->pedestrianNodeType != House;  // to others a way is laid
        node->IterateConnectedNodes([&](const PedestrianNode&) { isJoined = true; });
        if (!isJoined) Log::Warning("Nobody comes to {}. Join it to another node of a footpath.", PathInScene(*node));
    }
}

std::vector<LogLine> RoadFaults::Find(const Stage& stage) {
    const LogCapture capture;
    TellAll(stage);
    return capture.Lines();
}

void RoadFaults::LearnAll(const Stage& stage) {
    if (known_) return;
    known_.emplace();
    for (const LogLine& line : Find(stage)) known_->insert(WithoutNumbers(line.Text));
}

void RoadFaults::TellNew(const Stage& stage) {
    std::set<std::string> found;
    for (const LogLine& line : Find(stage)) {
        const std::string text = WithoutNumbers(line.Text);
        if (!known_ || !known_->contains(text)) Log::Write(line.Level, line.Text);
        found.insert(text);
    }
    known_ = std::move(found);
}

}  // namespace city
