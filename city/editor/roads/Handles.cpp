/*
 * Gives the things in the road editor dots to grab, finds what lies under the pointer, and draws
 * the dots with paths, drafts and outlines. ListHandles builds the dots anew from the stage at
 * each call, and both FindHandle and DrawRoadHandles use it, so a dot can be grabbed just where it
 * is drawn. Where no dot is near, FindHandle tries paths, then meshes, then areas without a mesh.
 * The order of the list matters, since later dots cover earlier ones and win when both are equally
 * near.
 */
#include "city/editor/roads/Handles.h"

#include "city/editor/transport/CarParks.h"
#include "city/ground/KeepFree.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/SnapUtils.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/transport/TrafficAreaAuthoring.h"
#include "city/transport/TrafficRoute.h"
#include "city/utility/VectorExtensions.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Theme.h"

#include <limits>

namespace city {

namespace {

constexpr Color RimColor = Rgb(0x11151A);
// Metres from the camera up to which things are shown. From further away they would lie on top of each other.
constexpr float SmallThingsReach = 170, NodesReach = 800;
constexpr float AnyReach = std::numeric_limits<float>::infinity();  // an open end can always be joined

// Sizes of dots are meant for a view 720 pixels high. At 1440 they double, and so keep their share
// of the picture.
float ScreenScale(const EditCamera& camera) { return static_cast<float>(camera.Lens().PixelSize().y) / 720; }

bool IsWithin(float reach, const EditCamera& camera, const Vec3& point) {
    return Distance(camera.Lens().Owner().Position(), point) < reach;
}

// Searches upwards from what is picked, so any part inside a draft leads to it. A builder that is
// not in builder mode counts as none.
ParkingLineBuilder* DraftNear(Object* picked) {
    auto* parking = picked ? ObjectOf(*picked).GetInParents<ParkingLineBuilder>(/*includeInactive=*/true) : nullptr;
    return parking && parking->parkingBuilderMode ? parking : nullptr;
}

// Its ends belong to the lanes, unless it ends on another path.
void AddControlNodes(std::vector<Handle>& handles, const Path* line) {
    if (!line) return;
    const int count =
        static_cast<int>(line->nodes.size()) - (line->pathConnectionType == PathConnectionType::PathPoint ? 0 : 1);
    // Of five nodes, 1 to 3 get a dot, and 4 as well if the path ends on another path. A line
    // without nodes gets none, as the count is then 0 or less.
    for (int i = 1; i < count; ++i) {
        if (SceneObject* node = line->nodes[i].Get())
            handles.push_back({node, node->Position(), ui::Theme::Current().accent, 3.5f});
    }
}

// Later ones lie in front.
std::vector<Handle> ListHandles(RoadTools& tools, Object* picked, const EditCamera& camera) {
    const ui::Theme& theme = ui::Theme::Current();
    const Stage& stage = tools.GetStage();
    std::vector<Handle> handles;
    // Leaves out what is too far from the camera. The dots of segments, control nodes and the
    // picked object are added without this test.
    const auto add = [&](Component& part, float reach, const Color& color, float radius) {
        if (IsWithin(reach, camera, PlaceOf(part))) handles.push_back({&part, PlaceOf(part), color, radius});
    };
    for (TrafficLightObject* post : stage.FindAll<TrafficLightObject>()) add(*post, SmallThingsReach, theme.good, 2.5f);
    for (PedestrianNode* node : stage.FindAll<PedestrianNode>()) {
        const bool standsOut = tools.Footpaths().ShowHandle(*node);
        add(*node, standsOut ? NodesReach : SmallThingsReach, tools.Footpaths().IsSelected(*node) ? theme.accent : WalkColor,
            standsOut ? 4 : 2.5f);
    }
    for (TrafficNode* node : stage.FindAll<TrafficNode>()) {
        const bool isPlace = node->trafficNodeType == TrafficNodeType::Parking;
        const bool isOpen = !isPlace && !NeighbourOf(*node);  // where a one-way street begins, too
        const float reach = isPlace ? SmallThingsReach : isOpen ? AnyReach : NodesReach;
        // Cars could arrive here and not go on, which matters more than a stop, so this colour is
        // chosen first.
        const bool leadsNowhere = isOpen && node->HasLeftLanes();
        add(*node, reach, leadsNowhere ? theme.bad : IsStop(node) ? theme.good : theme.blue, isPlace ? 3 : 4.5f);
    }
    // Shown from any distance. The dot stands at the segment, but what it grabs is the main part
    // of its object.
    for (RoadSegment* segment : stage.FindAll<RoadSegment>())
        handles.push_back({MainPartOf(&segment->Owner()), PlaceOf(*segment), theme.text, 6});
    // A draft shows the control nodes of both its templates, whichever part of it is picked.
    // Otherwise only the line of the picked object gets them.
    if (ParkingLineBuilder* draft = DraftNear(picked)) {
        for (const ParkingWay way : {ParkingWay::Exit, ParkingWay::Enter}) AddControlNodes(handles, draft->Template(way));
    } else if (picked) {
        AddControlNodes(handles, LineOf(*picked));
    }
    for (ParkingLineBuilder* parking : stage.FindAll<ParkingLineBuilder>()) {
        if (parking->parkingBuilderMode) add(*parking, NodesReach, theme.accent, 6);
    }
    // What is picked keeps a dot even when it has none of its own or is out of reach, provided
    // that it can be moved. The search prevents a second dot on the same thing.
    const bool isListed = std::ranges::find(handles, picked, &Handle::Target) != handles.end();
    if (picked && !isListed && RoadTools::CanMove(*picked)) handles.push_back({picked, PlaceOf(*picked), theme.text, 5});
    return handles;
}

void DrawDot(DrawList& list, const EditCamera& camera, const Handle& handle, bool isPicked) {
    const float pixel = camera.MetresOfAPixel(handle.Position) * ScreenScale(camera);
    if (isPicked) list.Disc(handle.Position, (handle.Radius + 3.5f) * pixel, ui::Theme::Current().accent);
    list.Disc(handle.Position, (handle.Radius + 1.2f) * pixel, RimColor);
    list.Disc(handle.Position, handle.Radius * pixel, handle.Tint);
}

void DrawPath(DrawList& list, const EditCamera& camera, const Path& path, const Color& color, float pixels) {
    const std::vector<Vec3> points = path.WaypointPositions();
    // With fewer points, middle - 1 below would wrap round.
    if (points.size() < 2) return;
    const size_t middle = points.size() / 2;
    // Taken at the middle point alone, so the whole path has one width in metres and looks thinner
    // where it is farther away.
    const float pixel = camera.MetresOfAPixel(points[middle]);
    list.Line(points, color, pixels * pixel);
    // The arrow ends halfway between the two middle points: of five points, these are 1 and 2. It
    // is left out from 340 metres on, while the line is still drawn.
    const Vec3 tip = (points[middle - 1] + points[middle]) * 0.5f;
    if (IsWithin(2 * SmallThingsReach, camera, tip))
        list.Arrow(tip - Normalized(points[middle] - points[middle - 1]) * (9 * pixel), tip, color, pixels * pixel);
}

// A river, or another rectangle without houses, has no mesh. Of those that overlap, the smallest one is meant.
std::optional<Handle> FindArea(const Stage& stage, const PointerRay& pointer) {
    const std::optional<Vec3> ground = SnapUtils::GroundAt(pointer);
    if (!ground) return std::nullopt;
    std::vector<KeepFree*> areas = stage.FindAll<KeepFree>();
    // Only areas that are enabled and contain the point, seen from above, remain. If none does,
    // the search below ends at the end of the list and nothing is found.
    std::erase_if(areas, [&](const KeepFree* area) { return !area->Enabled() || !area->Area().Contains(FromAbove(*ground)); });
    const auto smallest = std::ranges::min_element(areas, {}, [](const KeepFree* area) { return area->size.x * area->size.y; });
    // The handle lies where the pointer meets the ground, not in the middle of the area.
    return smallest != areas.end() ? std::optional<Handle>({*smallest, *ground, {}}) : std::nullopt;
}

void DrawArea(DrawList& list, const KeepFree& area) {
    std::vector<Vec3> outline;
    for (const Vec2 corner : area.Area().Corners()) outline.push_back(AtHeight(corner, area.Owner().Position().y));
    // The first corner again, which closes the outline.
    outline.push_back(outline.front());
    list.Line(outline, ui::Theme::Current().accent);
}

// The nodes of a car park, in the colours of their roles.
void DrawRoles(DrawList& list, const EditCamera& camera, const TrafficAreaAuthoring& area) {
    using enum TrafficAreaNodeType;
    constexpr std::pair<TrafficAreaNodeType, Color> Roles[] = {
        {Default, Rgb(0xFFEB04)}, {Enter, Rgb(0x00FF00)}, {Queue, Rgb(0x0000FF)}, {Exit, Rgb(0x00FFFF)}};
    for (const auto& [role, color] : Roles) {
        // Each node is tied to its car park by a line in the same colour. Nodes that no longer
        // exist are skipped.
        for (const Ref<TrafficNode>& node : area.TryToGetNodes(role)) {
            if (!node) continue;
            const Vec3 place = node->Owner().Position();
            list.Line(std::array{area.Owner().Position(), place}, color);
            list.Disc(place, 9 * camera.MetresOfAPixel(place) * ScreenScale(camera), color);
        }
    }
}

// The places that the draft would make, with their paths.
void DrawDraft(DrawList& list, ParkingLineBuilder& draft) {
    const ui::Theme& theme = ui::Theme::Current();
    const ParkingLineSettings* settings = draft.CurrentParkingLineSettings();
    // Without settings there are no places, so the loop never reads through a null pointer.
    const int count = settings ? draft.CountPlacesBesideLane() : 0;
    for (int place = 0; place < count; ++place) {
        const Vec3 middle = draft.GetPlacePosition(place);
        const Quat rotation = draft.GetPlaceRotation(place);
        const Vec3 x = rotation * Right * (settings->placeSize.x / 2), z = rotation * Forward * (settings->placeSize.z / 2);
        // Five points, the last equal to the first, so that the line closes. The polygon needs
        // only the four corners.
        const std::array box{middle - x - z, middle - x + z, middle + x + z, middle + x - z, middle - x - z};
        list.Polygon(std::span(box).first(4), ui::WithOpacity(theme.accent, 0.3f));
        list.Line(box, theme.accent);
        for (const ParkingWay way : {ParkingWay::Exit, ParkingWay::Enter}) {
            std::vector<Vec3> points;
            // The template gives the number of points, and the builder gives where each lies for
            // this place. A missing template leaves the list empty.
            for (int i = 0; draft.Template(way) && i < std::ssize(draft.Template(way)->nodes); ++i)
                points.push_back(draft.GetPathPoint(way, place, i));
            list.Line(points, way == ParkingWay::Enter ? theme.good : theme.bad);
        }
    }
}

}  // namespace

// Gives the path nearest to the pointer, with the point on it, or none if all are out of reach.
// Distances are measured on the flat, in metres.
std::optional<Handle> FindPath(RoadTools& tools, Object* picked, const EditCamera& camera, Vec2 pixel) {
    constexpr float Pixels = 7, Slack = 0.1f;  // metres; from far, a lane is no wider than the pointer
    const PointerRay pointer = camera.Ray(pixel);
    const std::optional<Vec3> ground = pointer.AtHeight(0);
    // Seven pixels in metres, at the place where the pointer meets height zero. If it does not, as
    // when it points at the sky, only the widths of the lanes count.
    const float fromFar = ground ? Pixels * camera.MetresOfAPixel(*ground) * ScreenScale(camera) : 0;
    // The lanes of a street leave no gap, and a divider belongs to those beside it.
    const auto reachOf = [&](const Path& path) {
        const TrafficNode* node = path.sourceTrafficNode.Get();
        // A lane of 3.5 metres with a divider of 0.5 reaches 2.1 metres from its middle. If a
        // pixel covers half a metre at a scale of 1, the pointer reaches 3.5 and that counts
        // instead.
        return std::max(fromFar, (node ? node->laneWidth + node->DividerWidth() : 4) / 2 + Slack);
    };
    std::optional<Handle> nearest;
    float least = INFINITY;
    const auto tryPath = [&](Path* path) {
        const std::vector<Vec3> points = path ? path->WaypointPositions() : std::vector<Vec3>();
        for (size_t i = 1; i < points.size(); ++i) {
            // Each stretch is compared at its own mean height, so that a lane on a bridge is found
            // where it is seen and not where the pointer meets the ground below.
            const std::optional<Vec3> aim = pointer.AtHeight((points[i - 1].y + points[i].y) / 2);
            if (!aim) continue;
            const Vec3 point = PathHelper::NearestPoint(points[i - 1], points[i], *aim);
            // Of paths that share a stretch the first one wins: the lane, and not a way into a parking place.
            const float distance = Length(Flat(point - *aim));
            // A later path has to be nearer by at least a centimetre: after one at 0.50 metres,
            // 0.495 is not enough, but 0.48 is.
            if (distance > std::min(least - 0.01f, reachOf(*path))) continue;
            least = distance;
            nearest = {path, point, {}};
        }
    };
    // Tried before the paths of the stage, so that the template wins where both lie at the same
    // distance.
    if (const ParkingLineBuilder* draft = DraftNear(picked)) {
        for (const ParkingWay way : {ParkingWay::Enter, ParkingWay::Exit}) tryPath(draft->Template(way));
    }
    for (Path* path : tools.GetStage().FindAll<Path>()) tryPath(path);
    return nearest;
}

std::optional<Handle> FindHandle(RoadTools& tools, Object* picked, const EditCamera& camera, Vec2 pixel) {
    constexpr float Slack = 4;  // pixels beside a dot
    std::optional<Handle> nearest;
    float least = INFINITY;
    for (const Handle& handle : ListHandles(tools, picked, camera)) {
        const Vec3 seen = camera.Lens().ToScreen(handle.Position);
        // Divided by the scale, so that it compares with the radii of the dots: one of 4.5 is
        // caught up to 8.5 pixels from its middle.
        const float distance = Length(Vec3(Vec2(seen) - pixel, 0)) / ScreenScale(camera);
        // A depth of zero or less lies behind the camera. At equal distance the later dot replaces
        // the earlier one, as it is the one drawn in front.
        if (seen.z <= 0 || distance > handle.Radius + Slack || distance > least) continue;
        least = distance;
        nearest = handle;
    }
    if (!nearest) nearest = FindPath(tools, picked, camera, pixel);
    if (nearest) return nearest;
    const auto hit = SnapUtils::CastAtMeshes(tools.GetStage(), camera.Ray(pixel), Layers::All);
    if (!hit) return FindArea(tools.GetStage(), camera.Ray(pixel));
    // A mesh that belongs to a traffic light stands for the whole light. For others, the main part
    // of the object is taken.
    auto* post = hit->Object->GetInParents<TrafficLightObject>();
    return Handle{post ? post : MainPartOf(hit->Object), hit->Point, {}};
}

TrafficNode* NearestTrafficNode(const Stage& stage, const PointerRay& pointer) {
    // Null where the pointer does not meet height zero.
    const std::optional<Vec3> aim = pointer.AtHeight(0);
    return aim ? VectorExtensions::FindClosestTarget(stage.FindAll<TrafficNode>(), *aim) : nullptr;
}

// Goes from the background to the front: paths, footpath routes and drafts, then what belongs to
// the picked object, and the dots last, so that no line covers them.
void DrawRoadHandles(DrawList& list, RoadTools& tools, Object* picked, const EditCamera& camera) {
    const ui::Theme& theme = ui::Theme::Current();
    for (const TrafficNode* node : tools.GetStage().FindAll<TrafficNode>()) {
        // The distance to the node decides for all its paths, even if one of them leads nearer to
        // the camera.
        if (!IsWithin(NodesReach, camera, node->Owner().Position())) continue;
        const auto draw = [&](const Path& path) {
            DrawPath(list, camera, path, path.HasCustomLight() ? theme.good : ui::WithOpacity(theme.blue, 0.7f), 1);
        };
        TrafficNodeExtension::IterateAllPaths(*node, draw, /*includeExternal=*/true);
    }
    tools.Footpaths().DrawRoutes(list);
    for (ParkingLineBuilder* parking : tools.GetStage().FindAll<ParkingLineBuilder>()) {
        if (parking->parkingBuilderMode) DrawDraft(list, *parking);
    }
    if (const auto* line = picked ? ObjectOf(*picked).Get<TrafficRoute>() : nullptr) {
        for (const Ref<Path>& path : line->routes)
            if (path) DrawPath(list, camera, *path, theme.accent, 3);
    }
    const auto* node = dynamic_cast<const TrafficNode*>(picked);
    // A picked traffic node shows the car park it belongs to, and any other object only an area of
    // its own.
    const auto* area = node ? CarParkNear(*node) : picked ? ObjectOf(*picked).Get<TrafficAreaAuthoring>() : nullptr;
    if (area) DrawRoles(list, camera, *area);
    if (const auto* area = picked ? ObjectOf(*picked).Get<KeepFree>() : nullptr) DrawArea(list, *area);
    if (const Path* line = picked ? LineOf(*picked) : nullptr) DrawPath(list, camera, *line, theme.accent, 2);
    if (const auto* path = dynamic_cast<const Path*>(picked)) DrawPath(list, camera, *path, theme.accent, 3);

    for (const Handle& handle : ListHandles(tools, picked, camera)) DrawDot(list, camera, handle, handle.Target == picked);
    // This node has its dot drawn on top of all others and marked as picked, whatever is picked.
    if (PedestrianNode* node = tools.Footpaths().tempPedestrianNode.Get())
        DrawDot(list, camera, {node, PlaceOf(*node), WalkColor, 4}, /*isPicked=*/true);
}

void DrawGrid(DrawList& list, const EditCamera& camera) {
    constexpr float Step = 20;
    constexpr int Half = 20;
    // Rounded to whole steps, so that the lines stay in place on the ground while the camera
    // moves: a middle at 47 gives 40. If the camera looks at no point of the ground, the grid lies
    // round the origin.
    const Vec3 middle = glm::round(camera.Middle().AtHeight(0).value_or(Zero) / Step) * Step;
    for (int i = -Half; i <= Half; ++i) {
        // One line in each direction per step, which makes 41 each way, reaching 400 metres from
        // the middle.
        for (const auto& [along, across] : {std::pair(Right, Forward), {Forward, Right}}) {
            const Vec3 point = middle + across * (static_cast<float>(i) * Step);
            list.Line(point - along * (Half * Step), point + along * (Half * Step), Rgb(0xFFFFFF, 0.15f));
        }
    }
}

}  // namespace city
