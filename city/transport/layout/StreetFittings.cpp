#include "city/transport/StreetFittings.h"

#include "city/road/CityEditorBookmarks.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/transport/TrafficAreaAuthoring.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"

namespace city::StreetFittings {

namespace {

// A straight segment that lies along z, where it was made.
struct Piece {
    RoadSegmentCreator& Creator;
    TrafficNode &Start, &End;

    // Its start comes to lie so many metres along the street.
    void PutInto(const GridStreet& street, float metres) const {
        Creator.Owner().SetPositionAndRotation(street.At(metres + Creator.crossroadWidth), LookRotation(street.Direction()));
        Creator.Owner().Get<RoadSegment>()->RegenerateIds();
    }
};

// As wide as the street.
Piece MakePiece(RoadParent& roads, const char* name, float length, const TrafficNode& street, int moreLanes = 0) {
    const SceneObject* prefab = Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH);
    if (!prefab || !prefab->Get<RoadSegmentCreator>() || !prefab->Get<RoadSegment>())
        throw std::runtime_error("the template of a road segment is broken. Run ./run road-content");
    RoadSegmentCreator& creator = *roads.GetStage().Copy(*prefab, &roads.Owner()).Get<RoadSegmentCreator>();
    creator.Owner().SetName(name);
    creator.laneCount = street.laneCount + moreLanes;
    creator.customLaneWidth = street.laneWidth;
    creator.dividerWidth = street.DividerWidth();
    creator.crossroadWidth = length / 2;
    creator.crosswalks.customCrossWalksData.assign(4, false);
    // Only a drawn street can have a divider.
    creator.Create(creator.dividerWidth > 0 ? RoadSegmentType::CustomStraightRoad : RoadSegmentType::StraightRoad);
    TrafficNode *start = creator.TryToGetNode(0), *end = creator.TryToGetNode(1);
    if (!start || !end) throw std::runtime_error("the template of a road segment makes no nodes. Run ./run road-content");
    if (start->Owner().Position().z > end->Owner().Position().z) std::swap(start, end);
    return {creator, *start, *end};
}

void Close(Path& path) {
    path.trafficGroupMask = {.TrafficMaskGroup = TrafficGroupMask::MaskType::Allowed, .TrafficGroupAllowed = {}};
}

void AddPlaces(const Piece& piece, int count, float firstAt, float step) {
    ParkingLineBuilder& parking = piece.Creator.Parking();
    ParkingLineSettings& row = parking.tempParkingLineSettings;
    row.placeCount = count;
    row.placeSize.x = step;  // a van turns into it between two vans
    // Half of the cars drive through. If nearly all parked, they would come faster than the others can leave in turn.
    row.parkingTrafficNodeWeight = 1 / static_cast<float>(count);
    parking.DraftBeside(*piece.Start.lanes.back().paths[0], piece.Start.Owner().Position() + Forward * firstAt,
                        ParkingStyle::Across);
    parking.CreateParkingLine(/*bakes=*/false);
}

}  // namespace

void MakeStop(TrafficNode& node) {
    node.trafficNodeType = TrafficNodeType::TrafficPublicStop;
    node.customAchieveDistance = 2;  // a bus is eased into its place from here
}

void AddStop(RoadParent& roads, const GridStreet& street) { AddStop(roads, street, street.Length() / 2); }

TrafficNode& AddStop(RoadParent& roads, const GridStreet& street, float metres) {
    const Piece piece = MakePiece(roads, "Stop", StopLength, *street.From);
    MakeStop(piece.Start);
    piece.PutInto(street, metres - StopLength / 2);
    return piece.Start;
}

LayBy AddLayBy(RoadParent& roads, const GridStreet& street) {
    constexpr float Taper = 32, Length = 36;
    const Piece piece = MakePiece(roads, "Lay-by", Length, *street.From, /*moreLanes=*/1);
    MakeStop(piece.Start);
    piece.PutInto(street, Taper);
    return {street, &piece.Start, &piece.End};
}

std::array<Path*, 3> ReserveLayBy(const LayBy& layBy) {
    const int outer = layBy.Stop->laneCount - 1;
    for (const TrafficNode* node : {layBy.Stop, layBy.End})
        for (const bool isExternal : {false, true}) Close(*node->Lanes(isExternal)[outer].paths[0]);
    const auto wayIn = [&](const TrafficNode& from, const TrafficNode& to) {
        Path* path = from.TryToGetPath(outer - 1, outer, to, /*external=*/true);
        Close(*path);
        return path;
    };
    wayIn(*layBy.Street.To, *layBy.End);
    return {wayIn(*layBy.Street.From, *layBy.Stop), layBy.Stop->lanes[outer].paths[0].Get(),
            layBy.Stop->lanes[outer - 1].paths[0].Get()};
}

void AddCarPark(RoadParent& roads, const GridStreet& street) {
    constexpr int Places = 12;
    // Two cars queue before the barrier, and the first place leaves room to back out behind it.
    constexpr float Length = 64, AfterIt = 12, FirstPlace = 16, Step = 3.8f;
    const Piece piece = MakePiece(roads, "Car park", Length, *street.From);
    AddPlaces(piece, Places, FirstPlace, Step);

    const Vec3 beside = piece.Start.Owner().Position() + Right * (piece.Start.CalculatedRouteWidth() + 0.9f);
    if (const SceneObject* sign = Assets::LoadTemplate("Props/CarParkSign"))
        roads.GetStage().Copy(*sign, &piece.Creator.Owner()).SetPosition(beside);
    piece.PutInto(street, street.Length() - Length - AfterIt);

    auto& area = piece.Creator.Owner().Add<TrafficAreaAuthoring>();
    SetUpCarPark(area, street.From, piece.Start, piece.End);
    for (const ParkingLineData& row : piece.Creator.Parking().lineDatas)
        for (const Ref<TrafficNode>& place : row.LineData) area.AddNode(*place, TrafficAreaNodeType::Default);
}

void SetUpCarPark(TrafficAreaAuthoring& area, TrafficNode* before, TrafficNode& start, TrafficNode& end) {
    using enum TrafficAreaNodeType;
    using Place = TrafficAreaAuthoring::NodePlaceType;
    area.maxQueueCount = 2;
    if (before) area.AddNode(*before, Enter);
    area.AddNode(start, Queue);
    area.AddNode(end, Exit);
    area.nodeSettingsDictionary = {{Enter, {Place::ForceLeftLane}}, {Exit, {Place::ForceLeftLane}}};
}

}  // namespace city::StreetFittings
