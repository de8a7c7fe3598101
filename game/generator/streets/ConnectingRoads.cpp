// The streets between road pieces: they join the routes of all pieces to one network, and send out its cars.
#include "engine/scene/Stage.h"
#include "game/generator/BlockBorderPoint.h"
#include "game/generator/CityGen.h"
#include "game/generator/streets/NodeMark.h"
#include "game/generator/streets/RoadPiece.h"
#include "game/generator/streets/traffic/WaypointLight.h"
#include "game/generator/streets/traffic/WaypointRoute.h"
#include "game/generator/streets/traffic/WaypointTraffic.h"

namespace game {

namespace {

// `side` is where the road lies, seen from the piece. Cars come from the road to the piece on routes that entered the road on
// that side, too.
void Link(RoadPiece& road, RoadPiece& piece, Side side) {
    for (const RoadPiece::Route& arriving : road.InletOf(side)) {
        arriving->followOns = piece.InletOf(side);
        if (const RoadPiece::Lights* lights = piece.LightsFrom(side)) {
            for (const Ref<WaypointLight>& light : *lights) light->Control(*arriving);
        }
    }
    for (const RoadPiece::Route& leaving : road.OutletOf(side)) {
        for (const RoadPiece::Route& route : piece.OutletOf(side)) route->followOns = {leaving};
    }
}

}  // namespace

void BlockBorderPoint::create_connecting_routes() {
    for (const Side side : {Side::North, Side::East}) {
        const Ref<BlockBorderPoint>& other = streets[static_cast<size_t>(side)];
        if (!other) continue;
        SceneObject& object = GetStage().Copy(*myCity->ConnectedRoad_prefab, &*myCity->routes_parent);
        object.SetPositionAndRotation((Owner().Position() + other->Owner().Position()) / 2.0f,
                                      AngleAxis(side == Side::North ? 0 : 90, Up));
        ConnectedRoad& connection = *Ref(object.Get<ConnectedRoad>());
        connection.init();
        if (hasRoad) Link(connection, *road->Get<RoadPiece>(), side);
        if (other->hasRoad) Link(connection, *other->road->Get<RoadPiece>(), Opposite(side));
    }
}

// In a large city about half of the roads have vehicles, up to VehicleNum of them; in a small one all have.
void CityGen::SpawnVehicles() {
    if (!routes_parent || vehicle_lst.empty()) return;
    const bool isSmall = routes_parent->ChildCount() < VehicleNum;
    int count = 0;
    for (ConnectedRoad* connection : routes_parent->GetAllInChildren<ConnectedRoad>()) {
        if (!isSmall && (random.NextInt(0, 2) == 0 || count >= VehicleNum)) continue;
        ++count;
        const RoadPiece::Route& route = connection->S2N_dir ? connection->S2N_dir : connection->W2E_dir;
        if (route) route->vehicles = vehicle_lst;
    }
    auto* traffic = Owner().GetInChildren<WaypointTraffic>();
    if (!traffic) traffic = &GetStage().Create("Traffic", &Owner()).Add<WaypointTraffic>();
    traffic->routes = routes_parent;
    traffic->Restart();
}

void CityGen::ConnectPedestrianNodes() {
    for (const Ref<BlockBorderPoint>& point : listOfBorderPoints) {
        NodeMark* mark = point->hasRoad ? point->road->Get<NodeMark>() : nullptr;
        if (!mark) continue;
        mark->borderPt = point;
        mark->init();
    }
    for (const Ref<BlockBorderPoint>& point : listOfBorderPoints) {
        if (NodeMark* mark = point->hasRoad ? point->road->Get<NodeMark>() : nullptr) mark->Connect();
    }
}

}  // namespace game
