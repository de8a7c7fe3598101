#include "city/editor/roads/JunctionRoom.h"

#include "city/editor/roads/RoadTools.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/segments/PathLines.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <algorithm>

namespace city {

static constexpr float LeastGap = 8;  // metres of street between two junctions, so that a car has room there

// Whether the lanes between the middle and an arm of one segment reach those of the other, or the gap ahead of them.
static bool AreTooNear(const RoadSegmentCreator& one, const RoadSegmentCreator& other) {
    constexpr float Touching = -0.5f;  // metres: a corner may begin right where another segment ends
    const std::vector<TrafficNode*> arms = one.Arms(), otherArms = other.Arms();
    const float gap = arms.size() > 2 && otherArms.size() > 2 ? LeastGap : Touching;
    return std::ranges::any_of(arms, [&](const TrafficNode* arm) {
        const Vec3 end = arm->Owner().Position() + arm->Owner().Forward() * gap;
        return std::ranges::any_of(otherArms, [&](const TrafficNode* otherArm) {
            const float width = arm->CalculatedRouteWidth() + otherArm->CalculatedRouteWidth();
            return FindPieceWithin(one.Owner().Position(), end, width, Headroom, other.Owner().Position(),
                                   otherArm->Owner().Position())
                .has_value();
        });
    });
}

static const RoadSegmentCreator* FindJunctionTooNear(const RoadSegmentCreator& segment) {
    const auto isStreet = [](const RoadSegmentCreator& one) { return one.drawnStreet.CustomPath() || one.HasParkingPlaces(); };
    if (isStreet(segment)) return nullptr;
    for (const auto* other : segment.GetStage().FindAll<RoadSegmentCreator>())
        if (other != &segment && !isStreet(*other) && AreTooNear(segment, *other)) return other;
    return nullptr;
}

void RefuseWithoutRoom(const RoadSegmentCreator& segment) {
    const RoadSegmentCreator* other = FindJunctionTooNear(segment);
    if (!other) return;
    throw ChangeRefused(
        fmt::format("{} has no room for that beside {}, so nothing was changed. Leave {} m or more of street between them.",
                    PathInScene(segment), PathInScene(*other), LeastGap));
}

void ChangeWithRoom(const RoadSegmentCreator& segment, const std::function<void()>& change) {
    const bool hadRoom = !FindJunctionTooNear(segment);
    change();
    if (hadRoom) RefuseWithoutRoom(segment);
}

}  // namespace city
