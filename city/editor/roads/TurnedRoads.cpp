// What is turned.
#include "city/editor/roads/PickedRoads.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "engine/base/Log.h"

namespace city {

float RoadTools::TurnStepOf(Object& picked) {
    const RoadSegmentCreator* creator = CreatorOf(picked);
    return creator && !PartOf<RoadSegment>(picked) ? static_cast<float>(creator->roundAngle) : 90;
}

// After a quarter turn each arm sees its street. After any other one, a street goes to the arm that looks at it most.
static void JoinAsTheyLook(const RoadSegmentCreator& junction, std::vector<TrafficNode*> arms,
                           const std::vector<TrafficNode*>& ends) {
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    for (TrafficNode* arm : arms) arm->LeaveNeighbour();
    for (TrafficNode* end : ends) {
        if (!end || !roads || arms.empty()) continue;
        const Vec3 way = Normalized(end->Owner().Position() - junction.Owner().Position());
        const auto arm =
            std::ranges::max_element(arms, {}, [&](const TrafficNode* one) { return Dot(one->Owner().Forward(), way); });
        roads->Join(**arm, *end);
        arms.erase(arm);
    }
}

// Turned farther, the lanes of a drawn street would change sides before its end.
static bool LooksAlongStreet(const TrafficNode& node, const Quat& rotation) {
    constexpr float LeastCosine = 0.8f;
    const std::optional<DrawnEnd> end = DrawnEnd::Of(&node);
    return !end || Dot(NormalizedSafe(Flat(end->LastStretch())), rotation * Forward) > LeastCosine;
}

void RoadTools::Turn(Object& picked, float degrees) {
    SceneObject& object = ObjectOf(picked);
    RoadSegmentCreator* creator = CreatorOf(picked);
    const Quat rotation = AngleAxis(degrees, Up) * object.Rotation();
    if (ParkingLineBuilder* draft = DraftOf(picked)) return draft->TurnLine(degrees);
    if (auto* node = object.Get<TrafficNode>(); node && creator) {
        if (LooksAlongStreet(*node, rotation)) creator->MoveTrafficNode(*node, object.Position(), rotation);
        else Log::Information("The end of a street looks along it. Drag its points, or the end, to turn it.");
        return;
    }
    if (auto* post = object.Get<TrafficLightObject>(); post && creator && creator->lights.TurnLight(*post, degrees)) return;
    if (auto* segment = object.Get<RoadSegment>()) {
        const bool wasConnected = IsConnected(object), isQuarter = std::abs(std::remainder(degrees, 90.0f)) < 1;
        const std::vector<TrafficNode*> arms = creator && !isQuarter ? creator->Arms() : std::vector<TrafficNode*>();
        for (TrafficNode* arm : arms) StraightenToJunction(*arm);
        std::vector<TrafficNode*> ends;
        for (const TrafficNode* arm : arms) ends.push_back(NeighbourOf(*arm));
        const auto wereJoined = std::ranges::count_if(ends, [](const TrafficNode* end) { return end != nullptr; });
        Placer().RotateSegment(*segment, {0, degrees, 0});
        if (!arms.empty()) {
            JoinAsTheyLook(*creator, arms, ends);
            LeadParkedStreetsAnew(*creator);
            LeadStreetsAnew(*creator, Placer());  // where they are connected first, their ends give way to lanes that lie aside
        }
        if (wasConnected) ConnectMoved(picked);
        const auto isJoined = [](const TrafficNode* arm) { return NeighbourOf(*arm) != nullptr; };
        if (!arms.empty() && std::ranges::count_if(creator->Arms(), isJoined) < wereJoined)
            throw ChangeRefused("The streets of this junction have no room to follow it there, so nothing was turned.");
    } else if (CanMove(picked)) {
        object.SetRotation(rotation);
    }
}

}  // namespace city
