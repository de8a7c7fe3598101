/*
 * Logs a warning for pedestrian nodes and physics props outside road segments that reach into a
 * lane, and for footpaths that cross one. The lanes are gathered once from the stage's paths, then
 * tested against the props, the nodes and last the connections between nodes. These passes share
 * one set of named objects, so their order decides which warning an object gets, and none is the
 * subject of two.
 */
#include "city/editor/roads/ThingsInLanes.h"

#include "city/editor/roads/RoadTools.h"
#include "city/road/Path.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficNode.h"
#include "engine/base/Log.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <set>

namespace city {

namespace {

class Lanes {
public:
    explicit Lanes(const Stage& stage) {
        for (const Path* path : stage.FindAll<Path>()) {
            if (path->SourceLaneIndex() < 0) continue;
            // In a junction, lanes pass close to the corner of the pavement.
            Lane lane{path->WaypointPositions(), IsLaneOfStreet(*path) ? path->sourceTrafficNode->laneWidth / 2 : HalfCar};
            if (lane.Line.size() < 2) continue;
            // The box starts from the first point, so an empty line must have been skipped before
            // this.
            lane.Least = lane.Most = lane.Line.front();
            for (const Vec3& point : lane.Line) {
                lane.Least = glm::min(lane.Least, point);
                lane.Most = glm::max(lane.Most, point);
            }
            lanes_.push_back(std::move(lane));
        }
    }

    // The box is a quick first test: no point is nearer to the line than to the box around it, so
    // nothing is missed. Height counts as well, and a lane far above or below is not touched. With
    // a half width of 1.2 and a radius of 2, a point must lie nearer than 3.2 m.
    bool IsTouched(const Vec3& point, float radius = 0) const {
        return std::ranges::any_of(lanes_, [&](const Lane& lane) {
            const float reach = lane.HalfWidth + radius;
            const Vec3 aside = point - glm::clamp(point, lane.Least, lane.Most);
            return Length(aside) < reach && PathHelper::DistanceTo(lane.Line, point) < reach;
        });
    }

private:
    static constexpr float HalfCar = 1.2f;  // metres
    struct Lane {
        std::vector<Vec3> Line;
        float HalfWidth = 0;
        Vec3 Least = Zero, Most = Zero;
    };
    std::vector<Lane> lanes_;
};

// Segments take their own nodes and posts along.
bool BelongsToSegment(const Component& part) { return part.Owner().GetInParents<RoadSegment>(/*includeInactive=*/true); }

// Tests only points between the two ends, as the caller tests the ends themselves. A way of 3.5 m
// gets 4 steps, so points at 0.875, 1.75 and 2.625 m; one of 1 m or less gets none.
std::optional<Vec3> FindLaneOnWay(const Lanes& lanes, const Vec3& from, const Vec3& to) {
    constexpr float Step = 1;  // metre
    const int steps = static_cast<int>(std::ceil(Distance(from, to) / Step));
    for (int i = 1; i < steps; ++i) {
        const Vec3 point = Lerp(from, to, static_cast<float>(i) / static_cast<float>(steps));
        if (lanes.IsTouched(point)) return point;
    }
    return std::nullopt;
}

}  // namespace

void WarnOfThingsInLanes(const Stage& stage) {
    std::vector<const PedestrianNode*> nodes;
    std::vector<const PhysicsShapeAuthoring*> props;
    for (const auto* node : stage.FindAll<PedestrianNode>())
        if (!BelongsToSegment(*node)) nodes.push_back(node);
    for (const auto* prop : stage.FindAll<PhysicsShapeAuthoring>())
        if (!BelongsToSegment(*prop)) props.push_back(prop);
    if (nodes.empty() && props.empty()) return;

    const Lanes lanes(stage);
    std::set<const SceneObject*> named;
    const auto tell = [&](const SceneObject& object, const char* what) {
        if (!named.insert(&object).second) return;
        const Vec3 place = object.Position();
        Log::Warning("{} at {:.0f}, {:.0f} {} a lane, and cars get stuck there. Move it off the street, or remove it.",
                     PathInScene(object), place.x, place.z, what);
    };
    for (const auto* prop : props)
        if (lanes.IsTouched(prop->Owner().Position())) tell(prop->Owner(), "stands in");
    for (const PedestrianNode* node : nodes) {
        const bool isCrowd = node->pedestrianNodeType == PedestrianNodeType::TalkArea;
        const float radius = isCrowd ? node->CurrentPedestrianNodeAreaSettings.areaSize : 0;
        if (!lanes.IsTouched(node->Owner().Position(), radius)) continue;
        // A node below a prop is reported under the prop's name, and stays silent if that prop was
        // named already.
        const auto* prop = node->Owner().GetInParents<PhysicsShapeAuthoring>();
        tell(prop ? prop->Owner() : node->Owner(), isCrowd ? "has people stand in" : "leads people into");
    }
    // Needs a loop of its own: all nodes that stand in lanes must be named first, or their
    // connections would be reported too.
    for (const PedestrianNode* node : nodes) {
        if (named.contains(&node->Owner())) continue;
        node->IterateConnectedNodes([&](const PedestrianNode& other) {
            if (named.contains(&other.Owner())) return;
            const std::optional<Vec3> place = FindLaneOnWay(lanes, node->Owner().Position(), other.Owner().Position());
            // Inserted only once a lane is found, so a node with several crossing footpaths is
            // named for the first.
            if (!place || !named.insert(&node->Owner()).second) return;
            Log::Warning(
                "The footpath from {} leads into the lanes at {:.0f}, {:.0f}, and cars get stuck there. Lead it to a crosswalk, "
                "or part its nodes.",
                PathInScene(*node), place->x, place->z);
        });
    }
}

}  // namespace city
