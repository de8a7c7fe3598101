// What is dragged.
#include "city/editor/roads/JunctionRoom.h"
#include "city/editor/roads/ParkedStreets.h"
#include "city/editor/roads/PickedRoads.h"
#include "city/editor/roads/PulledStreets.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/PositionHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

bool RoadTools::CanMove(Object& picked) { return !PartOf<Path>(picked); }

Vec3 RoadTools::Snapped(Object& picked, const Vec3& start, const Vec3& offset) {
    const RoadSegmentCreator* creator = CreatorOf(picked);
    float step = creator && creator->autoSnapPosition ? creator->autoSnapCustomSize : 0;
    if (DraftOf(picked) || PartOf<TrafficLightObject>(picked)) {
        step /= 4;
    } else if (PartOf<PedestrianNode>(picked)) {
        step = Footpaths().autoSnapPosition ? Footpaths().snapValue : 0;
    } else if (const RoadSegment* segment = PartOf<RoadSegment>(picked);
               segment && !(creator && creator->IsCustom(/*includeStraight=*/true))) {
        if (!Placer().roadSnapPosition) return start + offset;
        const Int2 size(Placer().evenSizeSnapPosition ? 2 : 1);
        return AlignedWithOthers(*segment, start + offset,
                                 PositionHelper::RoundPositionToTile(start + offset, size, Placer().customSnapSize));
    }
    // The way is snapped and not the place, so that what was in line stays so.
    return start + (step > 0 ? PositionHelper::RoundPositionToTile(offset, {1, 1}, step) : offset);
}

struct LineOfStreet {
    int Axis;  // across the street
    float Position;
};

// A segment cannot lie half on a street between two others. A segment that comes so near belongs into the street's line.
static std::optional<LineOfStreet> FindStreetBelow(const RoadSegment& segment, const Vec3& place) {
    constexpr float Skew = 0.5f;  // metres by which a straight street may be off
    float size = 0;
    for (const TrafficNode* arm : segment.Owner().GetAllInChildren<TrafficNode>())
        size = std::max(size, Distance(arm->Owner().Position(), segment.Owner().Position()));
    for (const TrafficNode* node : segment.GetStage().FindAll<TrafficNode>()) {
        const TrafficNode* end = EndOfStreet(*node);
        if (!end || node->Owner().IsBelow(segment.Owner()) || end->Owner().IsBelow(segment.Owner())) continue;
        const Vec3 from = node->Owner().Position(), to = end->Owner().Position();
        for (const int across : {0, 2}) {
            const int along = 2 - across;
            const float room = std::min(std::abs(place[along] - from[along]), std::abs(place[along] - to[along]));
            const bool isBetween = (place[along] - from[along]) * (place[along] - to[along]) < 0 && room > size;
            if (std::abs(from[across] - to[across]) < Skew && isBetween &&
                std::abs(place[across] - from[across]) < size + node->CalculatedRouteWidth())
                return LineOfStreet{across, from[across]};
        }
    }
    return std::nullopt;
}

// Generated cities do not lie on the placer's grid, and a street that is off by a metre has a kink at both ends.
Vec3 RoadTools::AlignedWithOthers(const RoadSegment& segment, const Vec3& wanted, Vec3 snapped) const {
    Vec3 reach(placer_->customSnapSize / 2);
    for (const RoadSegment* other : GetStage().FindAll<RoadSegment>()) {
        const Vec3 position = other->Owner().Position();
        for (const int axis : {0, 2}) {
            const float distance = std::abs(position[axis] - wanted[axis]);
            if (other == &segment || distance >= reach[axis]) continue;
            reach[axis] = distance;
            snapped[axis] = position[axis];
        }
    }
    if (const auto street = FindStreetBelow(segment, wanted)) snapped[street->Axis] = street->Position;
    return snapped;
}

void RoadTools::Move(Object& picked, const Vec3& position) {
    SceneObject& object = ObjectOf(picked);
    RoadSegmentCreator* creator = CreatorOf(picked);
    if (creator) creator->drawnStreet.joinsLanes = false;
    if (ParkingLineBuilder* draft = DraftOf(picked)) return draft->MoveLineStartPoint(position);
    if (const auto control = ControlNodeOf(picked)) return MoveControlNode(*control->Line, control->Index, position);
    if (auto* node = object.Get<PedestrianNode>()) return MovePedestrianNode(*node, position);
    if (auto* post = object.Get<TrafficLightObject>(); post && creator && creator->lights.MoveLight(*post, position)) return;
    if (creator) std::ranges::move(GiveUpDrafts(object.GetStage()), std::back_inserter(drag_.LostDrafts));
    if (creator && drag_.StreetsAround.empty()) drag_.StreetsAround = FindStreetsAround(*creator);
    if (auto* node = object.Get<TrafficNode>(); node && creator)
        return MoveAlongStreet(*node, *creator, position) ? void() : MoveArm(*node, *creator, position);
    const Vec3 offset = position - PlaceOf(picked);
    if (!creator || &creator->Owner() != &object) return object.SetPosition(object.Position() + offset);
    if (!drag_.Seam) drag_.Seam = DraggedSeam::Of(*creator);
    if (drag_.Seam) drag_.Seam->MoveTo(position);
    else MoveSegment(*creator, offset);
}

static Vec3 KeptInLine(const TrafficNode& end, const Vec3& wanted) {
    const std::optional<DrawnEnd> here = DrawnEnd::Of(&end);
    const std::optional<float> room = here ? here->RoomBeforePlaces() : std::nullopt;
    if (!room) return wanted;
    const Vec3 place = end.Owner().Position(), out = Normalized(here->LastStretch());
    return place + out * std::max(Dot(wanted - place, out), -*room);
}

void RoadTools::MoveArm(TrafficNode& arm, RoadSegmentCreator& segment, const Vec3& wanted) {
    const Vec3 position = KeptInLine(arm, wanted);
    const SceneObject& object = arm.Owner();
    if (TrafficNode* other = ArmBeyond(arm)) StraightenToJunction(*other);
    LiftStreets({&arm}, position.y - object.Position().y);
    PullEndTo(segment, arm, position);
    // The free ends of a drawn street look along its last stretches; one that is connected keeps facing its neighbour.
    const Path* line = segment.drawnStreet.CustomPath();
    if (!line) return;
    for (const DrawnEnd& end : DrawnEnd::BothOf(segment)) {
        TrafficNode& node = end.Node();
        if (NeighbourOf(node) || (&node != &arm && line->nodes.size() > 2)) continue;
        segment.MoveTrafficNode(node, node.Owner().Position(), LookRotation(Flat(end.LastStretch())));
    }
}

static void MovePieceAlongStreet(RoadSegmentCreator& piece, const Vec3& offset) {
    constexpr float Margin = 8;  // metres to the next segment
    const std::vector<TrafficNode*> arms = piece.Arms();
    const Vec3 along = arms[1]->Owner().Forward();
    const auto roomBefore = [](const TrafficNode& arm) {
        return std::max(Distance(arm.Owner().Position(), NeighbourOf(arm)->Owner().Position()) - Margin, 0.0f);
    };
    MoveWhole(piece, along * std::clamp(Dot(offset, along), -roomBefore(*arms[0]), roomBefore(*arms[1])));
}

// Where a street goes on as another one, both follow. A stop never leaves its street.
bool RoadTools::MoveAlongStreet(TrafficNode& node, RoadSegmentCreator& segment, const Vec3& position) {
    if (!drag_.Seam) drag_.Seam = DraggedSeam::At(node);
    if (drag_.Seam) drag_.Seam->MoveTo(position);
    else if (IsStop(&node) && IsPieceWithStop(segment)) MovePieceAlongStreet(segment, position - node.Owner().Position());
    else return false;
    return true;
}

void RoadTools::MoveSegment(RoadSegmentCreator& segment, const Vec3& offset) {
    if (!drag_.Cuts) drag_.Cuts = FindCuts(segment);
    const std::vector<TrafficNode*> ends = StreetEndsBefore(segment);
    for (const TrafficNode* end : ends) StraightenToJunction(*NeighbourOf(*end));
    MoveWhole(segment, offset);
    std::vector<Vec3> places;
    for (const TrafficNode* end : ends) places.push_back(end->Owner().Position() + offset);
    LiftStreets(ends, offset.y, &segment);
    for (size_t i = 0; i < ends.size(); ++i) {
        RoadSegmentCreator& street = *CreatorOf(*ends[i]);
        if (street.HasParkingPlaces()) continue;  // it is led to the junction once that is let go
        if (IsShortDeadEnd(street)) MoveWhole(street, Flat(offset));
        else MoveArm(*ends[i], street, places[i]);
    }
}

// The ends of the drawn streets that lead to a segment. They move with it, or the short way between the two would get a kink.
std::vector<TrafficNode*> RoadTools::StreetEndsBefore(const RoadSegmentCreator& segment) {
    constexpr float Reach = 30;  // metres
    std::vector<TrafficNode*> ends;
    for (const TrafficNode* arm : segment.Arms()) {
        const std::optional<DrawnEnd> end = DrawnEnd::Of(NeighbourOf(*arm));
        if (!end || end->Street().drawnStreet.joinsLanes) continue;
        // A street with parking places stays behind until the segment is let go, however far that is dragged.
        if (end->Street().HasParkingPlaces() || Distance(end->Node().Owner().Position(), arm->Owner().Position()) < Reach)
            ends.push_back(&end->Node());
    }
    return ends;
}

// A junction that is put onto a drawn street turns into its line, and takes the place of that piece.
static bool CutStreetBelow(SceneObject& junction) {
    constexpr float Opposite = -0.95f, Gap = 2.5f, LeastPiece = 15;  // the cosine between two arms; metres
    const std::vector<TrafficNode*> arms = junction.GetAllInChildren<TrafficNode>();
    if (arms.size() < 3 || IsConnected(junction)) return false;
    for (RoadSegmentCreator* street : junction.GetStage().FindAll<RoadSegmentCreator>()) {
        const std::vector<Vec3> points = street->drawnStreet.Line();
        if (points.empty()) continue;
        const int stretch = PathHelper::NearestStretch(points, junction.Position());
        const Vec3 along = Normalized(Flat(points[stretch + 1] - points[stretch])), right = Cross(Up, along);
        const Vec3 place = PathHelper::NearestPoint(points[stretch], points[stretch + 1], junction.Position());

        // Of the arms that lead straight across, the one that has to turn least.
        const auto facing = [&](const TrafficNode* arm) {
            const bool leadsAcross = std::ranges::any_of(arms, [&](const TrafficNode* other) {
                return Dot(arm->Owner().Forward(), other->Owner().Forward()) < Opposite;
            });
            return leadsAcross ? Dot(arm->Owner().Forward(), along) : Opposite;
        };
        const TrafficNode& arm = **std::ranges::max_element(arms, {}, facing);
        const float size = Distance(arm.Owner().Position(), junction.Position());
        const bool isAlike = arm.laneCount == street->laneCount && !street->drawnStreet.oneWay;
        const float reach = size + (isAlike ? Gap : RoomToMerge);
        const float toEnd = std::min(Distance(place, points.front()), Distance(place, points.back()));
        const float nearby = size + street->TryToGetNode(0)->CalculatedRouteWidth();
        if (facing(&arm) <= Opposite || Distance(place, junction.Position()) > nearby) continue;
        if (toEnd < LeastPiece + reach || !street->drawnStreet.CutCustomPath(place, 2 * reach)) continue;
        junction.SetRotation(LookRotation(along) * Conjugate(LookRotation(arm.Owner().Forward())) * junction.Rotation());
        // A street that widens on one side only has its middle beside that of the junction.
        junction.SetPosition(place + right * Dot(junction.Position() - arm.Owner().Position(), right));
        return true;
    }
    return false;
}

void RoadTools::EndMove(Object& picked) {
    const Drag drag = std::exchange(drag_, {});
    if (drag.Seam && !drag.Seam->Obstacle().empty()) Log::Information("{}", drag.Seam->Obstacle());
    LetGo(picked);
    RefuseAcross(drag.StreetsAround);
    if (const TrafficNode* cut = drag.Cuts ? FindCutOff(*drag.Cuts) : nullptr) {
        const Vec3 place = cut->Owner().Position();
        throw ChangeRefused(fmt::format(
            "The street has no room to bend before {} at {:.0f}, {:.0f}, so nothing was moved. Drag the junction less far, or that "
            "farther away first.",
            PathInScene(*Ref(cut->Owner().GetInParents<RoadSegmentCreator>())), place.x, place.z));
    }
    for (const std::string& draft : drag.LostDrafts) Log::Information("{}", draft);  // a drag that is refused gives them back
}

void RoadTools::LetGo(Object& picked) {
    const RoadSegmentCreator* moved = CreatorOf(picked);
    if (moved && (PartOf<RoadSegment>(picked) || PartOf<TrafficNode>(picked)) && !DraftOf(picked)) RefuseWithoutRoom(*moved);
    if (auto* node = PartOf<TrafficNode>(picked); node && moved) {
        TrafficNode* arm = ArmBeyond(*node);
        const bool isLedAnew = arm && LeadStreetAnew(*arm, Placer(), DeadEnd::Stays);
        const bool isSeam = !arm && NeighbourOf(*node);
        // It may face another road now, or no longer the next street. Then it joins that in the game, too, or stays open there.
        if (isLedAnew || isSeam || HasOpenEnd(*moved)) Connect();
    }
    if (!PartOf<RoadSegment>(picked) || DraftOf(picked)) return;
    if (RoadSegmentCreator* creator = CreatorOf(picked)) {
        LeadMovedStreetBack(*creator);
        LeadParkedStreetsAnew(*creator);
        FitStreetsIntoRoom(*creator, Placer());
    }
    if (CutStreetBelow(ObjectOf(picked)) || IsConnected(ObjectOf(picked)) || (moved && moved->drawnStreet.CustomPath()))
        ConnectMoved(picked);
}

void RoadTools::ConnectMoved(Object& segment) {
    Connect();
    if (RoadSegmentCreator* creator = CreatorOf(segment); creator && LeadStreetsAnew(*creator, Placer())) Connect();
}

void RoadTools::MoveControlNode(Path& path, int index, const Vec3& position) {
    RoadSegmentCreator* creator = CreatorOf(path);
    const Vec3 before = path.nodes[index]->Position();
    path.nodes[index]->SetPosition(position);
    if (creator && creator->drawnStreet.CustomPath() == &path) return creator->drawnStreet.SetOffsetLanes(index);
    PathHelper::PutEndsOnLanes(path);
    if (!path.sourceTrafficNode || !creator) return;

    // The paths into parking places run along their lane until they swing in.
    TrafficNodeExtension::IteratePaths(*path.sourceTrafficNode, /*external=*/false, [&](Path& other) {
        const bool leadsToPlace = other.connectedTrafficNode && creator->IsParkingPlace(*other.connectedTrafficNode);
        if (!leadsToPlace || index >= std::ssize(other.nodes) || !other.nodes[index] ||
            Distance(other.nodes[index]->Position(), before) > 0.01f)
            return;
        other.nodes[index]->SetPosition(position);
        PathHelper::PutEndsOnLanes(other);
    });
    if (auto* parking = creator->Owner().Get<ParkingLineBuilder>()) parking->ReattachExitParkingPaths();
}

void RoadTools::MovePedestrianNode(PedestrianNode& node, const Vec3& position) {
    PedestrianNodeCreator& footpaths = Footpaths();
    const bool movesAll = footpaths.selectionMode == PedestrianNodeCreator::SelectionMode::Multiple &&
                          footpaths.multipleHandleType == PedestrianNodeCreator::MultipleHandleType::Single &&
                          footpaths.IsSelected(node);
    if (movesAll) footpaths.MoveMultipleSelectedNodesPosition(position - node.Owner().Position());
    else node.Owner().SetPosition(position);
}

}  // namespace city
