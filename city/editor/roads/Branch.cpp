/*
 * Turns a click on a road into a place or a node where another street can begin. At() keeps the
 * road, the clicked point and, for a street, its middle line; an empty line marks a junction or
 * bend. The other methods work from these three and test the road first where they need it, since
 * it may be gone by then. Only ArmTowards changes the road.
 */
#include "city/editor/roads/Branch.h"

#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

std::optional<Branch> Branch::At(Object* target, const Vec3& point) {
    auto* road = target ? ObjectOf(*target).GetInParents<RoadSegmentCreator>() : nullptr;
    const auto* lane = dynamic_cast<const Path*>(target);
    const bool isBetween = lane && lane->IsExternal();  // two segments
    const bool isNode = dynamic_cast<const TrafficNode*>(target);
    // A click counts on the segment itself, a lane or a node, but not on other things that belong
    // to the road. A lane between two segments needs its far node, whose position ends the middle
    // line.
    if (!road || (!lane && !isNode && target != road) || (isBetween && !lane->connectedTrafficNode)) return std::nullopt;
    Branch branch;
    branch.road_ = road;
    branch.point_ = point;
    if (isBetween) {
        branch.middle_ = {lane->sourceTrafficNode->Owner().Position(), lane->connectedTrafficNode->Owner().Position()};
    } else {
        branch.middle_ = road->drawnStreet.Line();
    }
    return branch;
}

Vec3 Branch::PlaceFrom(const Vec3& from) const {
    // Seen from 20 m away, a click less than 0.15 * 20 = 3 m from the nearest point of the stretch
    // snaps to that point. From about 33 m on, the limit stays at 5 m.
    constexpr float Slant = 0.15f, Farthest = 5;  // metres from where it was clicked
    const int stretch = PathHelper::NearestStretch(middle_, point_);
    const auto onStreet = [&](const Vec3& point) {
        return PathHelper::NearestPoint(middle_[stretch], middle_[stretch + 1], point);
    };
    const Vec3 clicked = onStreet(point_), opposite = onStreet(from);
    return Distance(clicked, opposite) < std::min(Slant * Distance(from, opposite), Farthest) ? opposite : clicked;
}

// The arm without a street that looks there most. The far end of a street that takes no junction is no such arm.
TrafficNode* Branch::FreeArm(const Vec3& towards) const {
    // A cosine of 0.7 allows about 45 degrees to either side.
    constexpr float LeastCosine = 0.7f, Farthest = 30;  // metres from where it was clicked
    const Vec3 way = Normalized(Flat(towards - road_->Owner().Position()));
    const auto facing = [&](const TrafficNode* arm) { return Dot(arm->Owner().Forward(), way); };
    std::vector<TrafficNode*> arms = road_->Arms();
    std::erase_if(arms, [&](const TrafficNode* arm) {
        return NeighbourOf(*arm) || facing(arm) < LeastCosine || Distance(arm->Owner().Position(), point_) > Farthest;
    });
    return arms.empty() ? nullptr : std::ranges::max(arms, {}, facing);
}

bool Branch::HasStreetBeside(const Vec3& towards) const {
    // The cosine falls as the angle grows, so a street 10 degrees aside counts and one 20 degrees
    // aside does not.
    const float inLine = std::cos(LeastAngle * DegreesToRadians);
    if (!road_ || IsStreet()) return false;
    const Vec3 way = NormalizedSafe(Flat(towards - road_->Owner().Position()));
    return std::ranges::any_of(
        road_->Arms(), [&](const TrafficNode* arm) { return NeighbourOf(*arm) && Dot(arm->Owner().Forward(), way) > inLine; });
}

TrafficNode* Branch::ArmTowards(const Vec3& towards, std::vector<NewArm>& added) const {
    if (!road_) return nullptr;
    if (TrafficNode* free = FreeArm(towards)) return free;
    // What two streets left of a junction is one, too.
    const std::vector<TrafficNode*> arms = road_->Arms();
    // Three arms make a junction, and so do fewer if all of them go with their streets. A junction
    // gets an arm even if it was made by hand, a bend only if it was not.
    const bool isJunction = arms.size() > 2 || std::ranges::all_of(arms, &TrafficNode::goesWithStreet);
    const bool isMadeByHand = road_->IsCustom(/*includeStraight=*/false);
    if ((isJunction || !isMadeByHand) && !road_->HasParkingPlaces()) {
        std::vector<MovedEnd> others;
        const auto remember = [&](TrafficNode& node) {
            others.push_back({node, node.Owner().Position(), node.Owner().Rotation()});
        };
        // The places must be noted before AddArm, which may move these nodes. If it gives no arm,
        // they are dropped with the list.
        for (TrafficNode* other : arms) {
            remember(*other);
            if (const auto end = DrawnEnd::Of(NeighbourOf(*other))) remember(end->Node());
        }
        TrafficNode* arm = road_->AddArm(towards);
        if (!arm) return nullptr;
        arm->goesWithStreet = isJunction;  // what was a bend has lanes of its own now, and needs a free arm
        added.push_back({arm, std::move(others)});
        return arm;
    }
    Log::Information("No street can join {}, whose lanes were made by hand. Join the road beside it.", PathInScene(*road_));
    return nullptr;
}

TrafficNode* Branch::OpenEndTowards(const Vec3& towards) const {
    if (!road_ || !road_->drawnStreet.CustomPath()) return nullptr;
    const int stretch = PathHelper::NearestStretch(middle_, point_);
    const Vec3 clicked = PathHelper::NearestPoint(middle_[stretch], middle_[stretch + 1], point_);
    for (TrafficNode* end : road_->Arms()) {
        // The point as far beyond the end as the click is before it. Where the street runs
        // straight, it lies ahead of the end; after a bend it falls to the side, and the end is
        // refused.
        const Vec3 mirrored = 2.0f * end->Owner().Position() - clicked;
        if (!NeighbourOf(*end) && LiesAhead(*end, mirrored) && LiesAhead(*end, towards)) return end;
    }
    return nullptr;
}

}  // namespace city
