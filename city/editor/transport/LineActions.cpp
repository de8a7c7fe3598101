// The buttons of bus lines and stops.
#include "city/editor/EditingView.h"
#include "city/editor/roads/DrawnRing.h"
#include "city/editor/roads/PickedRoads.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/StreetSeam.h"
#include "city/transport/StreetFittings.h"
#include "engine/base/Log.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

EditingView& View() { return *Ref(EditingView::Current()); }

// Lines.

TrafficPublicRoute* LineThrough(const Path& path) {
    for (TrafficPublicRoute* line : path.GetStage().FindAll<TrafficPublicRoute>()) {
        if (std::ranges::count(line->routes, &path, &Ref<Path>::Get)) return line;
    }
    return nullptr;
}

// Another tool is put down for it.
LinePen& TakePen() {
    View().EndPens();
    return View().Lines();
}

void LineFrom(Path& path) {
    TrafficPublicRoute& line = TakePen().BeginNew(path.GetStage());
    View().Lines().Click(&path, View().PickedPoint());
    View().Pick(&line);
}

EDIT_ACTION(Path, "Line from here", LineFrom, IsLaneOfStreet);
EDIT_ACTION(
    Path, "Go to its line", [](Path& path) { View().Pick(LineThrough(path)); }, LineThrough);
bool IsBeingLaid(const TrafficPublicRoute&) { return View().Lines().IsDrawing(); }

EDIT_ACTION(
    TrafficPublicRoute, "Done", [](TrafficPublicRoute&) { View().Lines().End(); }, IsBeingLaid);
EDIT_ACTION(
    TrafficPublicRoute, "Lead it on", [](TrafficPublicRoute& line) { TakePen().Begin(line); }, std::not_fn(IsBeingLaid));
EDIT_ACTION(
    TrafficPublicRoute, "Begin anew", [](TrafficPublicRoute& line) { TakePen().BeginAnew(line); },
    [](TrafficPublicRoute& line) { return !line.waymarks.empty(); });
bool HasBuses(const TrafficPublicRoute& line) { return line.trafficPublicType == TrafficPublicType::Bus; }

EDIT_ACTION(
    TrafficPublicRoute, "Run trams", [](TrafficPublicRoute& line) { LinePen::RunTrams(line, true); }, HasBuses);
EDIT_ACTION(
    TrafficPublicRoute, "Run buses", [](TrafficPublicRoute& line) { LinePen::RunTrams(line, false); },
    [](const TrafficPublicRoute& line) { return !HasBuses(line) && !RunsOnTracks(line); });

// Stops.

struct NewStop {
    TrafficNode* Node = nullptr;            // none, after a line in the log, where there is no room
    std::vector<const TrafficNode*> Along;  // the nodes of the street now, in their order
};

// The nearest place within a few metres that lies in no bend.
Vec3 BesideBend(const std::vector<Vec3>& line, const Vec3& point) {
    constexpr int Farthest = 10;
    const float metres = PathHelper::MetresAlong(line, point);
    for (int way = 0; way <= Farthest; ++way) {
        for (const int side : {1, -1}) {
            const Vec3 place = PathHelper::PointAlong(line, metres + static_cast<float>(side * way));
            if (StreetSeam::FindBend(line, place, DrawnStreet::Gap).empty()) return place;
        }
    }
    return point;
}

NewStop AddStop(Path& street, const Vec3& point) {
    RoadSegmentCreator* creator = CreatorOf(street);
    TrafficNode &from = *street.sourceTrafficNode, &to = *street.connectedTrafficNode;
    if (!creator || (!street.IsExternal() && creator->drawnStreet.Line().empty())) {
        const bool isAtStop = creator && IsPieceWithStop(*creator) && std::ranges::any_of(creator->Arms(), IsStop);
        Log::Information("{}", isAtStop ? "There is a stop already. Drag it to where it shall be."
                                        : "A stop needs a drawn street whose lanes were not made by hand.");
        return {};
    }
    const bool isInRing = !RestOfRing(*creator).empty(), leavesStreet = street.IsExternal();
    if (isInRing) MakeRoomInRing(*creator, point);  // `street` may be gone now
    if (isInRing || !leavesStreet) {
        const std::vector<Vec3> line = creator->drawnStreet.Line();
        const Vec3 place = BesideBend(line, point);
        const std::string bend = StreetSeam::FindBend(line, place, DrawnStreet::Gap);
        if (!bend.empty()) {
            Log::Information("{}", bend);
            return {};
        }
        const bool runsAlong = (creator->GetNodeIndex(from) == 0) != leavesStreet;
        RoadSegmentCreator* rest = creator->drawnStreet.CutCustomPath(place);
        if (!rest) return {};
        TrafficNode& stop = runsAlong ? *rest->TryToGetNode(0) : *creator->TryToGetNode(1);
        StreetFittings::MakeStop(stop);
        return {&stop, {creator->TryToGetNode(0), creator->TryToGetNode(1), rest->TryToGetNode(0), rest->TryToGetNode(1)}};
    }
    constexpr float Margin = 8;  // metres to the next segment
    const GridStreet whole{&from, &to};
    const float metres = Dot(point - from.Owner().Position(), whole.Direction());
    const Vec3 aside = to.Owner().Position() - whole.At(whole.Length());
    if (Length(aside) > 1 || metres < StreetFittings::StopLength / 2 + Margin ||
        metres > whole.Length() - StreetFittings::StopLength / 2 - Margin) {
        Log::Information("A stop needs 15 m of straight street on either side.");
        return {};
    }
    TrafficNode& stop = StreetFittings::AddStop(*Ref(from.Owner().GetInParents<RoadParent>()), whole, metres);
    const RoadSegmentCreator& piece = *CreatorOf(stop);
    return {&stop, {&from, &stop, piece.TryToGetNode(piece.GetNodeIndex(stop) == 0), &to}};
}

TrafficNode* OtherEndOf(TrafficNode& end) {
    const RoadSegmentCreator* street = CreatorOf(end);
    const std::vector<TrafficNode*> ends = street ? street->Arms() : std::vector<TrafficNode*>();
    return ends.size() == 2 ? ends[ends[0] == &end] : nullptr;
}

// Where the street was cut for a stop, the other direction has a node for one, too. Null: nobody stops opposite this place, or
// so far away that the street can be cut once more.
TrafficNode* FindPlaceOppositeStop(const Path& lane, const Vec3& point) {
    constexpr float Farthest = 17.5f;  // metres
    TrafficNode &from = *lane.sourceTrafficNode, &to = *lane.connectedTrafficNode;
    const auto isNear = [&](const TrafficNode& node) { return Distance(node.Owner().Position(), point) < Farthest; };
    // A bus stops where it comes into a piece of street.
    for (TrafficNode* entered : {lane.IsExternal() ? OtherEndOf(from) : &from, lane.IsExternal() ? &to : NeighbourOf(to)}) {
        if (!entered || IsStop(entered)) continue;
        const bool isPiece = !StreetSeam::At(*entered) && CreatorOf(*entered) && IsPieceWithStop(*CreatorOf(*entered));
        const TrafficNode* opposite = isPiece ? OtherEndOf(*entered) : NeighbourOf(*entered);
        if (IsStop(opposite) && (isNear(*entered) || isNear(*opposite))) return entered;
    }
    return nullptr;
}

EDIT_ACTION(
    Path, "Add a stop here",
    [](Path& path) {
        if (TrafficNode* opposite = FindPlaceOppositeStop(path, View().PickedPoint())) {
            StreetFittings::MakeStop(*opposite);
            return View().Pick(opposite);
        }
        const RoadSegmentCreator* creator = path.IsExternal() ? nullptr : CreatorOf(path);
        const bool runsBack = creator && creator->GetNodeIndex(*path.sourceTrafficNode) == 1;
        const LaneRules rules(runsBack ? *path.connectedTrafficNode : *path.sourceTrafficNode,
                              runsBack ? *path.sourceTrafficNode : *path.connectedTrafficNode);
        const NewStop stop = AddStop(path, View().PickedPoint());
        if (!stop.Node) return;
        View().Tools().Connect();
        rules.GiveTo(stop.Along);
        View().Pick(stop.Node);
    },
    IsLaneOfStreet);

}  // namespace

}  // namespace city
