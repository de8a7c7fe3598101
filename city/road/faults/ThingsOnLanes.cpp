// What a designer put beside a street stands in its lanes once that is widened, moved or laid there.
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/PedestrianNode.h"
#include "city/road/PedestrianNodeSettings.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "engine/base/Log.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <set>

namespace city {

namespace {

// Both serve as margins in FindNear. A lane is a line without width there, so a car on it touches
// a thing once the line passes within half the car's width.
constexpr float HalfCar = 1, HalfLane = 2.1f;  // metres

// A rectangle on the ground.
struct Footprint {
    Vec3 Middle;
    Quat Rotation = Identity;
    // Halves of the sides along the rectangle's own right and forward axes. With zero the
    // footprint is a point, which gets its extent from the margin in FindNear.
    Vec2 Half{0};
};

// Of a lane.
struct Piece {
    Vec3 First, Last;
    Vec3 Middle() const { return (First + Last) * 0.5f; }
};

// What lies between a and b within the rectangle (the Liang-Barsky algorithm).
std::optional<Piece> PieceWithin(const Footprint& area, const Vec3& a, const Vec3& b) {
    // The conjugate undoes the rotation, so that the rectangle's sides lie along the axes. Heights
    // are dropped for the test, but the result is cut out of a and b themselves and keeps theirs.
    const Quat toArea = Conjugate(area.Rotation);
    const Vec3 start = toArea * Flat(a - area.Middle), way = toArea * Flat(b - a);
    float first = 0, last = 1;
    // Each axis narrows the share of the way that is inside. With a half side of 2, a start at -6
    // and a way of 8, the line enters at (-2 + 6) / 8 = 0.5 and leaves at (2 + 6) / 8 = 1.
    for (const auto& [from, along, half] : {std::tuple(start.x, way.x, area.Half.x), {start.z, way.z, area.Half.y}}) {
        // A line parallel to these two sides has nothing to divide by: either it lies outside them
        // altogether, or they don't limit it.
        if (along == 0 && std::abs(from) > half) return std::nullopt;
        if (along == 0) continue;
        // A line that runs the negative way meets the two borders in reverse order, hence the
        // minimum and maximum of both.
        first = std::max(first, std::min((-half - from) / along, (half - from) / along));
        last = std::min(last, std::max((-half - from) / along, (half - from) / along));
    }
    // A line that merely touches a corner has first equal to last and gives nothing.
    return first < last ? std::optional(Piece{Lerp(a, b, first), Lerp(a, b, last)}) : std::nullopt;
}

bool LeadsToPlace(const PathLine& line) {
    return IsParkingPlace(line.Node) || IsParkingPlace(line.Source->connectedTrafficNode.Get());
}

// The lanes that cars follow, and the crosswalks over them.
class Lanes {
public:
    explicit Lanes(const std::vector<RoadSegment*>& segments) : segments_(SegmentLinesOf(segments)) {
        for (SegmentLines& of : segments_)
            std::erase_if(of.Lines, [](const PathLine& line) { return line.Source->TrafficGroup() == TrafficGroupType::Tram; });
    }

    // Where one comes so near to the area, with a piece that counts.
    std::optional<Vec3> FindNear(Footprint area, float metres, const auto& counts) const {
        area.Half += Vec2(metres);
        // Half the diagonal covers the rectangle however it is turned: halves of 3 and 4 reach 5.
        // The bounds of a segment, then those of a line, are held against it before any stretch is
        // cut.
        const float reach = std::hypot(area.Half.x, area.Half.y);
        const auto isNear = [&](const auto& bounds) {
            return area.Middle.x > bounds.Min.x - reach && area.Middle.x < bounds.Max.x + reach &&
                   area.Middle.z > bounds.Min.z - reach && area.Middle.z < bounds.Max.z + reach;
        };
        for (const SegmentLines& of : segments_) {
            if (!isNear(of)) continue;
            for (const PathLine& line : of.Lines) {
                if (!isNear(line)) continue;
                std::optional<Piece> before;  // the same piece goes on behind a waypoint
                for (size_t i = 1; i < line.Points.size(); ++i) {
                    std::optional<Piece> piece = PieceWithin(area, line.Points[i - 1], line.Points[i]);
                    // One cut per stretch would look short to a caller that asks for a length. On
                    // a straight lane, two pieces of 5 m that meet at a waypoint count as 10 m.
                    if (piece && before && before->Last == piece->First) piece->First = before->First;
                    if (piece && counts(line, *piece)) return piece->Middle();
                    // An empty piece is kept too, so a lane that leaves the area and comes back
                    // starts anew.
                    before = piece;
                }
            }
        }
        return std::nullopt;
    }

    bool HasCrosswalkAt(const Vec3& point) const {
        constexpr float HalfWidth = 1.5f;  // metres
        for (const SegmentLines& of : segments_) {
            for (const TrafficNodeCrosswalk* crosswalk : of.Segment->Owner().GetAllInChildren<TrafficNodeCrosswalk>()) {
                // A crosswalk whose nodes are switched off excuses no walkway.
                if (!crosswalk->NodesEnabled()) continue;
                const Vec3 first = crosswalk->pedestrianNode1->Owner().Position(),
                           last = crosswalk->pedestrianNode2->Owner().Position();
                if (Distance(PathHelper::NearestPoint(first, last, point), point) < HalfWidth) return true;
            }
        }
        return false;
    }

private:
    std::vector<SegmentLines> segments_;
};

bool IsWithinJunction(const PathLine& line) {
    const auto* segment = line.Node->Owner().GetInParents<RoadSegmentCreator>();
    return segment && segment->Arms().size() > 2 && !line.Source->IsExternal();
}

// Where people who walk from one to the other get into the way of cars for long, or in the midst of a junction. For those who
// cross a street elsewhere, cars stop.
std::optional<Vec3> FindWalkOnLanes(const Lanes& lanes, const Vec3& from, const Vec3& to) {
    // With the margin the walkway is 2 * HalfLane = 4.2 m wide. A lane square to it has 4.2 m
    // inside, one at 30 degrees has 4.2 / sin 30 = 8.4 m, which is this limit.
    constexpr float Longest = 4 * HalfLane;  // metres in a lane: one that is crossed at 30 degrees
    const float length = Length(Flat(to - from));
    // Without a length there is no direction to look in, and the share of the way below would
    // divide by zero.
    if (length == 0) return std::nullopt;
    const Footprint walkway{(from + to) * 0.5f, LookRotation(Flat(to - from)), {0, length / 2}};
    const auto meet = [&](const PathLine& lane, const Vec3& point) {
        // The walkway's own height at that point, so that streets on a bridge above or in a tunnel
        // below don't count. The margin reaches past the ends, so the share stops at 1.
        const float height = Lerp(from, to, std::min(Length(Flat(point - from)) / length, 1.0f)).y;
        return std::abs(point.y - height) < HeadroomOnFoot && !LeadsToPlace(lane) && !lanes.HasCrosswalkAt(point);
    };
    const std::optional<Vec3> along = lanes.FindNear(walkway, HalfLane, [&](const PathLine& lane, const Piece& piece) {
        return Distance(piece.First, piece.Last) > Longest && meet(lane, piece.Middle());
    });
    if (along) return along;
    // Within a junction a short crossing counts as well, but the lane has to come within half a
    // car of the walkway.
    return lanes.FindNear(walkway, HalfCar, [&](const PathLine& lane, const Piece& piece) {
        return IsWithinJunction(lane) && meet(lane, piece.Middle());
    });
}

void WarnOfWalkways(const Lanes& lanes, const std::vector<PedestrianNode*>& nodes) {
    std::set<const PedestrianNode*> named;  // of several walkways that hang together, one is enough
    for (const PedestrianNode* node : nodes) {
        node->IterateConnectedNodes([&](const PedestrianNode& other) {
            // Checking both ends also keeps a walkway from being named a second time when it is
            // reached from its other node.
            if (named.contains(node) || named.contains(&other)) return;
            const std::optional<Vec3> place = FindWalkOnLanes(lanes, node->Owner().Position(), other.Owner().Position());
            if (!place) return;
            named.insert({node, &other});
            Log::Warning(
                "The walkway from {} leads over lanes at {:.0f}, {:.0f}, beside all crosswalks, and people and cars get stuck "
                "there. Drag its nodes onto a pavement, or delete them.",
                PathInScene(*node), place->x, place->z);
        });
    }
}

// Where people stay at the node, and cars wait for them.
std::vector<Footprint> PlacesOfPeople(const PedestrianNode& node) {
    const SceneObject& object = node.Owner();
    const Vec3 place = object.Position();
    if (node.pedestrianNodeType == PedestrianNodeType::Idle) return {{place}};
    if (node.pedestrianNodeType == PedestrianNodeType::TalkArea) {
        const PedestrianNodeAreaSettings& area = node.CurrentPedestrianNodeAreaSettings;
        // The size is the half side here: 4 covers 8 by 8 m around the node, along the world's
        // axes. For other shapes the square spans 4 by 4 m, from the node towards positive x and
        // z.
        if (area.areaShapeType == PedestrianAreaShapeType::Square) return {{place, Identity, Vec2(area.areaSize)}};
        // Groups stand on one side of it.
        return {{place + Vec3(area.areaSize, 0, area.areaSize) * 0.5f, Identity, Vec2(area.areaSize / 2)}};
    }
    const auto* seats = object.Get<PedestrianNodeSeatSettings>();
    // For the remaining types the list stays empty, and the caller then warns of nothing.
    if (node.pedestrianNodeType != PedestrianNodeType::Sit || !seats) return {};
    std::vector<Footprint> places;
    // Each seat is a point of its own, so a long bench is found even if just one end of it reaches
    // into a lane.
    for (int seat = 0; seat < node.Capacity(); ++seat) {
        places.push_back({PedestrianBenchPositionHelper::GetSeatPosition(seat, node.Capacity(), seats->seatOffset, place,
                                                                         seats->baseOffset, object.Rotation())});
    }
    return places;
}

void WarnOfPeopleOnLanes(const Lanes& lanes, const PedestrianNode& node) {
    const bool isArea = node.pedestrianNodeType == PedestrianNodeType::TalkArea;
    const auto isOnLane = [&](const Footprint& area) {
        const auto isAtHeight = [&](const PathLine&, const Piece& lane) {
            return std::abs(lane.Middle().y - area.Middle.y) < HeadroomOnFoot;
        };
        // A talk area brings its own extent and needs just half a car beyond it, while a single
        // person is in the way anywhere across the lane.
        return lanes.FindNear(area, isArea ? HalfCar : HalfLane, isAtHeight).has_value();
    };
    if (std::ranges::none_of(PlacesOfPeople(node), isOnLane)) return;
    // Where a node hangs below something with a shape, such as a bench, that is the object to
    // drag, so its name and place are given.
    const auto* bench = node.Owner().GetInParents<PhysicsShapeAuthoring>();
    const SceneObject& object = bench ? bench->Owner() : node.Owner();
    const Vec3 place = object.Position();
    Log::Warning("At {} at {:.0f}, {:.0f}, people stay where cars drive, and traffic gets stuck behind them. Drag it aside{}.",
                 PathInScene(object), place.x, place.z, isArea ? ", or make its area smaller" : "");
}

// Cars push over what has a weight.
bool StopsCars(const PhysicsShapeAuthoring& shape) {
    const auto* body = shape.Owner().GetInParents<PhysicsBodyAuthoring>();
    const bool isHeld = !body || body->motion == BodyMotion::Static;
    // Things with seats are left to WarnOfPeopleOnLanes, so that a bench isn't named twice.
    return isHeld && shape.type == ShapeType::Box && shape.response == CollisionResponse::Collides &&
           (shape.collidesWith & CollisionCategories::Cars) && !shape.Owner().GetInChildren<PedestrianNodeSeatSettings>();
}

void WarnOfObstacle(const Lanes& lanes, const PhysicsShapeAuthoring& shape) {
    constexpr float Kerb = 0.4f, Roof = 1.5f;  // metres above the road: what cars drive over, and below
    const SceneObject& object = shape.Owner();
    const Quat rotation = object.Rotation() * shape.rotation;
    const Vec3 middle = object.ToWorld(shape.center), half = shape.size * object.Scale() * 0.5f;
    // The vertical parts of the three half sides add up to half the height of the turned box.
    // Halves of 0.1, 2 and 0.1 give 2 for a post that stands and 0.1 for one that lies.
    float halfHeight = 0;
    for (const Vec3& side : {Vec3(half.x, 0, 0), Vec3(0, half.y, 0), Vec3(0, 0, half.z)})
        halfHeight += std::abs((rotation * side).y);
    const Footprint area{middle, LookRotation(Flat(rotation * Forward)), {half.x, half.z}};
    const auto isInWay = [&](const PathLine&, const Piece& lane) {
        const float road = lane.Middle().y;
        // On a road at height 0, a slab that ends at 0.3 is driven over and a sign that begins at
        // 2 is passed below, but a block from 0 to 1 is in the way.
        return middle.y + halfHeight > road + Kerb && middle.y - halfHeight < road + Roof;
    };
    if (!lanes.FindNear(area, HalfCar, isInWay)) return;
    Log::Warning("{} at {:.0f}, {:.0f} stands where cars drive, and none gets past. Drag it aside.", PathInScene(object),
                 middle.x, middle.z);
}

}  // namespace

void RoadParent::WarnOfThingsOnLanes() const {
    std::vector<PedestrianNode*> nodes = GetStage().FindAll<PedestrianNode>();
    std::vector<PhysicsShapeAuthoring*> shapes = GetStage().FindAll<PhysicsShapeAuthoring>();
    const auto isElsewhere = [&](const Component* thing) {
        return thing->Owner().GetInParents<RoadSegment>() || thing->Owner().GetScene() != Owner().GetScene();
    };
    std::erase_if(nodes, isElsewhere);
    std::erase_if(shapes, [&](const PhysicsShapeAuthoring* shape) { return !StopsCars(*shape) || isElsewhere(shape); });
    // Gathering the lines of all segments is spared when there is nothing to hold against them.
    if (nodes.empty() && shapes.empty()) return;
    const Lanes lanes(Owner().GetAllInChildren<RoadSegment>());
    // The filter above applies to the nodes a walkway starts from. Its other end may well belong
    // to a segment.
    WarnOfWalkways(lanes, nodes);
    for (const PedestrianNode* node : nodes) WarnOfPeopleOnLanes(lanes, *node);
    for (const PhysicsShapeAuthoring* shape : shapes) WarnOfObstacle(lanes, *shape);
}

}  // namespace city
