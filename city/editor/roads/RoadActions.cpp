// The buttons that roads have in the editing view.
#include "city/editor/EditingView.h"
#include "city/editor/roads/JunctionRoom.h"
#include "city/editor/roads/ParkedStreets.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/PathInScene.h"

#include <ranges>

namespace city {

namespace {

using Creator = RoadSegmentCreator;

EditingView& View() { return *Ref(EditingView::Current()); }

Creator* CreatorOf(const Component& part) { return part.Owner().GetInParents<Creator>(); }

// The network.

EDIT_ACTION(RoadParent, "Force connect", &RoadParent::ForceConnectSegments);
EDIT_ACTION(RoadParent, "Connect walkways", &RoadParent::ConnectPedestrianNodes);
EDIT_ACTION(RoadParent, "Clear loose paths", [](RoadParent& roads) { roads.ClearUnattachedPaths(/*reportResult=*/true); });
// The generator goes where the middle of the view meets height 0, or to the origin if there is no
// such point.
EDIT_ACTION(RoadSegmentPlacer, "Add a generator", [](RoadSegmentPlacer&) {
    View().Pick(View().Tools().AddGenerator(View().Eyes().Middle().AtHeight(0).value_or(Zero)));
});
EDIT_ACTION(RoadSegmentPlacer, "List all segments", &RoadSegmentPlacer::AddSceneSegments);

// Segments.

bool IsDrawn(const Creator& creator) { return creator.drawnStreet.CustomPath() != nullptr; }
// Leaves out streets that count as custom only when straight ones are included.
bool IsHandMade(const Creator& creator) { return creator.IsCustom(/*includeStraight=*/false); }

// Both checks are needed: a drawn street with parking places has no custom path any more, so
// IsDrawn() alone would let it through.
bool CanGetArm(const Creator& creator) { return !IsDrawn(creator) && !creator.HasParkingPlaces(); }
bool CanMakePaths(const Creator& creator) { return IsHandMade(creator) && CanGetArm(creator); }

// Compares the junction before and after, and speaks up only if nothing changed, since the press
// would otherwise seem to have had no effect.
void MakeRoomForLanes(Creator& junction) {
    const auto placesAndWays = [&] {
        std::vector<std::pair<Vec3, int>> arms;
        for (const TrafficNode* arm : junction.Arms()) {
            // The reference points into the vector and is used up before the next arm is added,
            // which could move the elements.
            int& ways = arms.emplace_back(arm->Owner().Position(), 0).second;
            TrafficNodeExtension::IteratePaths(*arm, /*external=*/false, [&](const Path&) { ++ways; });
        }
        return arms;
    };
    const auto before = placesAndWays();
    View().Tools().MakeRoomForLanes({&junction});
    // Both the position of an arm and its number of inner ways count, so a change in either one
    // ends this without a message.
    if (placesAndWays() != before) return;
    Log::Information("{} has room for its lanes. To give an arm more of them, pick its blue node and set \"Lane count\".",
                     PathInScene(junction));
}

// Counts the marked points on the segment's own paths and reports one of three results: some
// places, none because a street needs none, or none because the paths of a junction are too short.
void MarkSpawnNodes(Creator& segment) {
    segment.GeneratePathSpawnNodes();
    std::vector<Path*> paths = segment.Owner().GetAllInChildren<Path>();
    // Paths that lead on to another segment are not part of this one, so their places would make
    // the count too high.
    std::erase_if(paths, [](const Path* path) { return path->IsExternal(); });
    ptrdiff_t places = 0;
    for (const Path* path : paths)
        places += std::ranges::count_if(path->wayPoints, [](const auto& point) { return point && point->spawnNode; });
    // A segment without any paths does not count as a street, although none_of() alone would be
    // true for it.
    const bool isStreet = !paths.empty() && std::ranges::none_of(paths, &Path::EnterOfCrossroad);
    if (places > 0) Log::Information("Cars can appear at {} places of {}.", places, PathInScene(segment));
    else if (isStreet) {
        Log::Information("Cars appear anywhere along {}. Its lanes need no marked places.", PathInScene(segment));
    } else {
        Log::Information("The paths of {} are too short for cars to appear on. They come from its streets.",
                         PathInScene(segment));
    }
}

void SaveAsTemplate(Creator& creator) {
    // Asks for permission first. If that is refused, nothing is saved and nothing is logged.
    if (View().MayWrite(creator.PrefabPath()) && creator.SaveToPrefab())
        Log::Information("Saved the template {}.", Creator::FileNameOf(creator.Name()));
}

EDIT_ACTION(
    Creator, "Continue",
    [](Creator& creator) {
        // Any pen still in use has to end before one continues this street.
        View().EndPens();
        View().Pen().Continue(creator);
    },
    [](const Creator& creator) { return IsDrawn(creator) && HasOpenEnd(creator); });
EDIT_ACTION(Creator, "Round the bends", RoundBends, IsDrawn);
EDIT_ACTION(
    Creator, "Strip nodes", [](Creator& creator) { creator.drawnStreet.StripNodes(); }, IsDrawn);
EDIT_ACTION(
    Creator, "Snap to surface", [](Creator& creator) { creator.drawnStreet.SnapToSurfaceCustomPath(); }, IsDrawn);
EDIT_ACTION(
    Creator, "Add an arm",
    [](Creator& creator) {
        // The arm is added inside ChangeWithRoom(), and Connect() follows once that has finished,
        // so that it works with the final places of the arms.
        ChangeWithRoom(creator, [&] { View().Pick(creator.AddArm()); });
        View().Tools().Connect();
    },
    CanGetArm);
EDIT_ACTION(Creator, "Make paths anew", &Creator::RebuildJunction, CanMakePaths);
// With a single arm there is no other one to make room against.
EDIT_ACTION(Creator, "Make room for lanes", MakeRoomForLanes,
            [](const Creator& creator) { return CanGetArm(creator) && creator.Arms().size() > 1; });
EDIT_ACTION(Creator, "Convert to custom", &Creator::ConvertToCustom, std::not_fn(IsHandMade));
EDIT_ACTION(Creator, "Recalculate", [](Creator& creator) { View().Tools().Rebuild(creator); });
EDIT_ACTION(Creator, "Mark spawn nodes", MarkSpawnNodes);
EDIT_ACTION(Creator, "Keep as template", SaveAsTemplate);

// Paths.

bool IsStraight(const Path& path) { return path.pathCurveType == PathCurveType::StraightLine; }

// Whether the path belongs to a street, which decides how many lanes there are, and whether all run one way.
bool IsInStreet(const Path& path) {
    // Exactly two arms make a street here and more than two a junction, so a path is offered one
    // of the two "Go to" actions at most, and none in a segment with one arm.
    return IsLaneOfStreet(path) && !path.IsExternal() && CreatorOf(path) && CreatorOf(path)->Arms().size() == 2;
}

bool IsInJunction(const Path& path) { return !path.IsExternal() && CreatorOf(path) && CreatorOf(path)->Arms().size() > 2; }

// The creator is checked because the action reaches the lights through it. A path that already has
// an arrow is left to HasArrow(), so giving and removing exclude each other.
bool CanGetArrow(const Path& path) {
    return path.EnterOfCrossroad() && path.GetParent()->HasLights() && !path.HasCustomLight() && CreatorOf(path);
}
bool HasArrow(const Path& path) { return path.HasCustomLight() && CreatorOf(path); }

constexpr float ShortestToPark = 24;  // metres of street

// Two segments have a street between them by themselves. It becomes a drawn one, which can have more than lanes. Gives the
// outermost lane that runs as this one did, or null, after a line in the log.
Path* DrawStreetOf(const Path& lane) {
    constexpr float Gap = DrawnStreet::Gap;
    const TrafficNode &from = *lane.sourceTrafficNode, &to = *lane.connectedTrafficNode;
    // The drawn street starts and stops one gap away from its neighbours. The lane has to be
    // longer by both gaps, so that 24 m are left for the cars.
    if (lane.GetPathLength() < ShortestToPark + 2 * Gap || from.laneCount != to.laneCount) {
        Log::Information("The street between these two is too short for parking places: cars need {:.0f} m.",
                         ShortestToPark + 2 * Gap);
        return nullptr;
    }
    const std::vector<Vec3> middle = LineBetween(from, to), points = PathHelper::ControlPoints(lane);
    const auto aside = [&](const Vec3& point) { return PathHelper::DistanceTo(middle, point); };
    // A lane made automatically keeps an even distance from the middle line. Points 1.8 to 2.3 m
    // aside differ by 0.5 m and pass, while 1.8 to 3.1 m differ by 1.3 m, which is taken as
    // handwork that a new street would lose.
    const auto [least, most] = std::ranges::minmax(points | std::views::transform(aside));
    if (from.lockPathAutoCreation || to.lockPathAutoCreation || most - least > /*metres=*/1) {
        Log::Information("The lanes of this street were made by hand. Remove them, and draw a street between its ends.");
        return nullptr;
    }
    // The rules are read while the two nodes are still joined directly. After Connect() the new
    // street lies between them.
    const LaneRules rules(from, to);
    Creator* street = View().Tools().AddStreet(LineBetween(from, to, Gap, Gap), &from);
    if (!street) return nullptr;
    // Joins the new street to both neighbours. The old lane may be gone after this, so it is not
    // used again.
    View().Tools().Connect();
    const TrafficNode &start = *Ref(street->TryToGetNode(0)), &end = *Ref(street->TryToGetNode(1));
    // The nodes are listed in the order in which one drives: the line was drawn from the first
    // node to the second, so node 0 lies beside the first.
    rules.GiveTo({&from, &start, &end, &to});
    return TrafficNodeExtension::GetOutermostPathTo(start, end);
}

// Places lie beside the outermost lane of a street. Null, after a line in the log, where it has no room for a car to swing into
// one and out again, such as at a bus stop.
Path* LaneToPark(const Path& path) {
    if (!CreatorOf(path)) {
        Log::Information("Parking places lie beside a drawn street. Draw one here first.");
        return nullptr;
    }
    if (path.IsExternal()) return DrawStreetOf(path);
    // A click on an inner lane counts for the outermost one between the same two nodes, or the
    // places would lie across other lanes.
    Path* lane = TrafficNodeExtension::GetOutermostPathTo(*path.sourceTrafficNode, *path.connectedTrafficNode);
    // The length is checked on the outermost lane, since in a bend it differs from that of the
    // clicked one.
    if (lane && IsStraight(*lane) && lane->GetPathLength() >= ShortestToPark) return lane;
    Log::Information("This piece of street is too short for parking places: cars need {:.0f} m.", ShortestToPark);
    return nullptr;
}

constexpr int UsualPlaces = 4;

// The style is a template parameter so that each action below can be given a plain function that
// takes only the path.
template <ParkingStyle Style>
void DraftPlaces(Path& path) {
    Path* lane = LaneToPark(path);
    if (!lane) return;
    // Taken from the lane and not from the clicked path, as LaneToPark() may have just drawn a new
    // street.
    Creator& street = *CreatorOf(*lane);
    if (street.laneCount > 1) {  // a single lane hardly leaves its place in a bend
        // The nodes outlast CloseLanesUp(), but the lanes are made anew by it. So the nodes are
        // noted first, and the lane is looked up again between them.
        const TrafficNode &from = *lane->sourceTrafficNode, &to = *lane->connectedTrafficNode;
        street.drawnStreet.CloseLanesUp();
        lane = TrafficNodeExtension::GetOutermostPathTo(from, to);  // a new one
    }
    ParkingLineBuilder& parking = street.Parking();
    // An older draft is given up before the settings are changed for the new one.
    GiveUpDraft(parking);
    // A count of 1 is taken as not chosen yet and becomes 4. Any other number, such as 6, is kept
    // from the last time.
    if (int& count = parking.tempParkingLineSettings.placeCount; count == 1) count = UsualPlaces;
    parking.tempParkingLineSettings.parkingPlaceSpacingOffset = RoomBeside(Style);
    // The settings above have to be in place by now. The picked point is read here, before Pick()
    // below turns to the parking lines.
    parking.DraftBeside(*lane, View().PickedPoint(), Style);
    View().Pick(&parking);
}

EDIT_ACTION(
    Path, "Go to its street", [](Path& path) { View().Pick(CreatorOf(path)); }, IsInStreet);
EDIT_ACTION(
    Path, "Go to its junction", [](Path& path) { View().Pick(CreatorOf(path)); }, IsInJunction);
EDIT_ACTION(
    Path, "Give an arrow", [](Path& path) { CreatorOf(path)->lights.GiveArrow(path); }, CanGetArrow);
EDIT_ACTION(
    Path, "Remove the arrow", [](Path& path) { CreatorOf(path)->lights.RemoveArrow(path); }, HasArrow);
// Unlike IsInStreet(), this condition does not rule out lanes between two segments; LaneToPark()
// draws a street for those.
EDIT_ACTION(Path, "Park across here", DraftPlaces<ParkingStyle::Across>, IsLaneOfStreet);
EDIT_ACTION(Path, "Park along here", DraftPlaces<ParkingStyle::Parallel>, IsLaneOfStreet);
// A node can only be put into a line made of straight pieces, the same type that
// DeleteControlNode() takes nodes from.
EDIT_ACTION(
    Path, "Add a node here", [](Path& path) { View().Pick(View().Tools().AddControlNode(path, View().PickedPoint())); },
    IsStraight);

// Lights.

using Crossroad = TrafficLightCrossroad;

// Without custom settings there is nothing to reset, and without the container there is no place
// that holds the timings.
bool HasOwnTimings(const Crossroad& crossroad) { return crossroad.customSettings && crossroad.sharedStateContainer; }

// The light with index 0 is the first one itself and cannot oppose itself. Arrow lights are left
// out as well.
bool CanOpposeFirst(const TrafficLightHandler& handler) {
    Crossroad* crossroad = handler.trafficLightCrossroad.Get();
    return crossroad && crossroad->customSettings && handler.relatedLightIndex != 0 && !crossroad->IsArrowLight(handler);
}

EDIT_ACTION(Crossroad, "Reset the timings", &Crossroad::ResetToDefaultTimings, HasOwnTimings);
// The container is dereferenced without a check, so the condition after it has to hold whenever
// this runs.
EDIT_ACTION(
    Crossroad, "Sync the handlers", [](Crossroad& crossroad) { crossroad.SyncHandlers(*crossroad.sharedStateContainer); },
    [](Crossroad& crossroad) { return static_cast<bool>(crossroad.sharedStateContainer); });
EDIT_ACTION(
    TrafficLightHandler, "Oppose the first",
    [](TrafficLightHandler& handler) { handler.trafficLightCrossroad->LoopTime(handler.relatedLightIndex, 0, 0); },
    CanOpposeFirst);

// Parking lines.

bool HasDraft(const ParkingLineBuilder& parking) { return parking.parkingBuilderMode; }
bool IsPlace(const TrafficNode& node) { return CreatorOf(node) && CreatorOf(node)->IsParkingPlace(node); }
// From farther away, a click on a row only meets the ways into its places and out of them. Null: the path is none of those.
TrafficNode* PlaceBeside(const Path& path) {
    for (TrafficNode* node : {path.sourceTrafficNode.Get(), path.connectedTrafficNode.Get()})
        if (node && IsPlace(*node)) return node;
    return nullptr;
}

void CreateLine(ParkingLineBuilder& parking) {
    // Without a finished line there is no place to pick, and the selection stays on the draft.
    if (TrafficNode* place = FinishDraft(parking)) View().Pick(place);
}

// The place has to pass IsPlace() or come from PlaceBeside(), as its creator is used unchecked.
void EditLine(TrafficNode& place) {
    ParkingLineBuilder& parking = CreatorOf(place)->Parking();
    // A draft and a line being edited share one builder, so the draft goes before the line is
    // opened.
    GiveUpDraft(parking);
    parking.EditParkingLine(parking.FindLine(place));
    View().Pick(&parking);
}

void RemoveLine(TrafficNode& place) {
    ParkingLineBuilder& parking = CreatorOf(place)->Parking();
    parking.ClearParkingLine(parking.FindLine(place));
}

void DraftFromSource(ParkingLineBuilder& parking) {
    // Makes both the way into a place and the way out, since a place needs the two.
    for (const ParkingWay way : {ParkingWay::Enter, ParkingWay::Exit}) parking.CreateTempParkingPaths(way);
}

void SavePreset(ParkingLineBuilder& parking) {
    // As with the templates, a refusal stops this before anything is written.
    if (View().MayWrite(parking.PresetPath()) && parking.SaveParkingConfig())
        Log::Information("Saved the preset {}.", parking.configName);
}

EDIT_ACTION(ParkingLineBuilder, "Create the line", CreateLine, HasDraft);
EDIT_ACTION(
    ParkingLineBuilder, "Discard the draft",
    [](ParkingLineBuilder& parking) {
        GiveUpDraft(parking);
        // The draft's settings are of no more use, so the selection returns to the street that the
        // builder belongs to.
        View().Pick(parking.Owner().Get<Creator>());
    },
    HasDraft);
EDIT_ACTION(ParkingLineBuilder, "Straight templates", DraftFromSource, &ParkingLineBuilder::HasParkingConnectionData);
EDIT_ACTION(ParkingLineBuilder, "Keep as preset", SavePreset,
            [](ParkingLineBuilder& parking) { return !parking.configName.empty(); });
EDIT_ACTION(TrafficNode, "Edit the line", EditLine, IsPlace);
EDIT_ACTION(TrafficNode, "Remove the line", RemoveLine, IsPlace);
EDIT_ACTION(
    Path, "Edit the line", [](Path& path) { EditLine(*PlaceBeside(path)); }, PlaceBeside);
EDIT_ACTION(
    Path, "Remove the line", [](Path& path) { RemoveLine(*PlaceBeside(path)); }, PlaceBeside);

// Footpaths.

void SaveWidth(PedestrianNodeCreator& footpaths) {
    // The width has to be stored first, so that the template written below contains it.
    footpaths.SaveGlobalRoutesWidth();
    SceneObject& prefab = footpaths.pedestrianNodePrefab->Owner();
    // The prefab is written back to the template it came from, not to a new one.
    const std::string path(Assets::TemplatePath(prefab));
    if (Assets::SaveTemplate(prefab, path)) Log::Information("Saved the template {}.", path);
}

EDIT_ACTION(PedestrianNode, "Snap to the grid",
            [](PedestrianNode& node) { View().Tools().Footpaths().SnapToClosestGridPoint(node); });
// Offered just for nodes with a width of their own, since others have nothing to reset.
EDIT_ACTION(
    PedestrianNode, "Reset the width", [](PedestrianNode& node) { View().Tools().Footpaths().ResetCustomPathNode(node); },
    [](PedestrianNode& node) { return View().Tools().Footpaths().HasCustomPathWidth(node); });
EDIT_ACTION(PedestrianNodeCreator, "Snap the selection", &PedestrianNodeCreator::SnapSelectedToClosestGridPoint);
EDIT_ACTION(PedestrianNodeCreator, "Clear one-sided", &PedestrianNodeCreator::ClearPartialConnection);
EDIT_ACTION(PedestrianNodeCreator, "Width to template", SaveWidth);
EDIT_ACTION(PedestrianNodeCreator, "Reset all widths", &PedestrianNodeCreator::ResetAllCustomPath);
EDIT_ACTION(PedestrianNodeCreator, "Forget created", &PedestrianNodeCreator::ClearCreatedNodes);

}  // namespace

}  // namespace city
