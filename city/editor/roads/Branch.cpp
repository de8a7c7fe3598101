#include "city/editor/roads/Branch.h"

#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

namespace {

// Between two segments.
bool HasRoom(const TrafficNode& first, const TrafficNode& second, const Vec3& place, float reach) {
    constexpr float Straight = 1;
    const Vec3 from = first.Owner().Position(), way = second.Owner().Position() - from, ahead = first.Owner().Forward();
    const float room = std::min(Distance(place, from), Distance(place, from + way));
    if (Length(way - ahead * Dot(way, ahead)) < Straight && room > reach) return true;
    Log::Information("A junction needs {:.0f} m of straight street on either side.", reach);
    return false;
}

}  // namespace

std::optional<Branch> Branch::At(Object* target, const Vec3& point) {
    auto* road = target ? ObjectOf(*target).GetInParents<RoadSegmentCreator>() : nullptr;
    auto* lane = dynamic_cast<Path*>(target);
    if (!road || (!lane && target != road)) return std::nullopt;
    Branch branch;
    branch.road_ = road;
    branch.point_ = point;
    const bool isJunction = road->Arms().size() > 2;
    branch.isStreet_ = !isJunction || (lane && lane->IsExternal());
    if (lane && lane->IsExternal() && lane->connectedTrafficNode) branch.lane_ = lane;
    // The dot of a street lies on it.
    for (int end = 0; !branch.lane_ && !isJunction && end < 2; ++end) {
        if (const TrafficNode* node = road->TryToGetNode(end)) branch.lane_ = node->GetAnyPath(/*external=*/false);
    }
    return branch.lane_ || isJunction ? std::optional(branch) : std::nullopt;
}

TrafficNode* Branch::Build(RoadTools& tools, const Vec3& from, int lanes) const {
    if (!road_ || (isStreet_ && !lane_)) {
        Log::Information("That street was cut just now. Click on it again.");
        return nullptr;
    }
    const auto* parking = road_->Owner().Get<ParkingLineBuilder>();
    const bool isWhole = lane_ && !lane_->IsExternal() && !road_->drawnStreet.CustomPath();
    if (isWhole || (!lane_ && parking && !parking->lineDatas.empty())) {
        Log::Information("No street can join {}, whose lanes or parking places were made one by one. Join the road beside it.",
                         PathInScene(*road_));
        return nullptr;
    }
    return lane_ ? BuildJunction(tools, from, lanes) : road_->AddArm();
}

TrafficNode* Branch::BuildJunction(RoadTools& tools, const Vec3& from, int lanes) const {
    const TrafficNode &first = *lane_->sourceTrafficNode, &second = *lane_->connectedTrafficNode;
    const std::vector<Vec3> middle = lane_->IsExternal() ? std::vector{first.Owner().Position(), second.Owner().Position()}
                                                         : PathHelper::ControlPoints(*road_->drawnStreet.CustomPath());
    const int stretch = PathHelper::NearestStretch(middle, point_);
    const Vec3 along = Normalized(middle[stretch + 1] - middle[stretch]);
    const auto onStreet = [&](const Vec3& point) {
        return PathHelper::NearestPoint(middle[stretch], middle[stretch + 1], point);
    };
    // What comes nearly at a right angle comes so.
    constexpr float Slant = 0.15f;
    const Vec3 clicked = onStreet(point_), opposite = onStreet(from);
    const Vec3 place = Distance(clicked, opposite) < Slant * Distance(from, opposite) ? opposite : clicked;

    RoadSegmentCreator* junction = tools.AddGenerator(place);
    if (!junction) return nullptr;
    junction->Owner().SetName("Junction");
    junction->laneCount = first.laneCount;
    junction->subLaneCount = lanes;
    junction->customLaneWidth = first.laneWidth;
    junction->dividerWidth = first.dividerWidth;
    junction->directionCount = RoadSegmentCreator::MinCrossRoadDirectionCount;
    junction->Create(lanes == first.laneCount ? RoadSegmentType::DefaultCrossRoad : RoadSegmentType::MergeCrossRoad);
    // Its third arm lies to the left.
    const bool isLeft = Dot(Cross(along, Up), from - place) > 0;
    junction->Owner().SetRotation(LookRotation(isLeft ? along : -along));

    const float toStreet = first.isOneWay ? 20 : 2.5f;  // metres; the lanes of a one-way street lie in its middle
    const float reach = Distance(junction->FindNode(0)->Owner().Position(), place) + toStreet;
    const bool hasRoom = lane_->IsExternal() ? HasRoom(first, second, place, reach)
                                             : road_->drawnStreet.CutCustomPath(place, 2 * reach) != nullptr;
    if (!hasRoom) {
        tools.Placer().DestroySegment(*junction->Owner().Get<RoadSegment>());
        return nullptr;
    }
    tools.Connect();
    return junction->FindNode(1);
}

}  // namespace city
