/*
 * Sorts the routes and lights of a road piece by the real sides they lead from and to. Templates
 * fill their fields as if unturned; init() moves each value to the field that is right for the
 * turned copy, then collects the routes in inlets and outlets by side. Each kind of piece supplies
 * its fields through NamedRoutes() and NamedLights(). Whoever links pieces reads InletOf(),
 * OutletOf() and LightsFrom(), which give the turned sides only after init().
 */
#include "game/generator/streets/RoadPiece.h"

#include "engine/scene/Describe.h"
#include "engine/scene/SceneObject.h"
#include "game/generator/streets/traffic/WaypointLight.h"
#include "game/generator/streets/traffic/WaypointRoute.h"

namespace game {

using enum Side;

// Only the routes that the unturned template has are listed. W2E_dir and E2W_dir get theirs in
// init(), when the copy lies across.
COMPONENT(ConnectedRoad) {
    field("S2N_dir", &ConnectedRoad::S2N_dir);
    field("N2S_dir", &ConnectedRoad::N2S_dir);
}

COMPONENT(StraightRoad) {
    field("S2N_dir", &StraightRoad::S2N_dir);
    field("N2S_dir", &StraightRoad::N2S_dir);
}

COMPONENT(TurnRoad) {
    field("S2WLongTurn", &TurnRoad::S2WLongTurn);
    field("W2SShortTurn", &TurnRoad::W2SShortTurn);
}

COMPONENT(TCrossRoad_3_dir) {
    using Piece = TCrossRoad_3_dir;
    field("S2WLongTurn", &Piece::S2WLongTurn);
    field("N2WShortTurn", &Piece::N2WShortTurn);
    field("W2SShortTurn", &Piece::W2SShortTurn);
    field("W2NLongTurn", &Piece::W2NLongTurn);
    field("S2NLights", &Piece::S2NLights);
    field("N2SLights", &Piece::N2SLights);
    field("W2ELights", &Piece::W2ELights);
    field("E2WLights", &Piece::E2WLights);
}

COMPONENT(XCrossRoad_4_dir) {
    using Piece = XCrossRoad_4_dir;
    field("S2WLongTurn", &Piece::S2WLongTurn);
    field("S2EShortTurn", &Piece::S2EShortTurn);
    field("W2SShortTurn", &Piece::W2SShortTurn);
    field("W2NLongTurn", &Piece::W2NLongTurn);
    field("N2WShortTurn", &Piece::N2WShortTurn);
    field("N2ELongTurn", &Piece::N2ELongTurn);
    field("E2NShortTurn", &Piece::E2NShortTurn);
    field("E2SLongTurn", &Piece::E2SLongTurn);
    field("S2NLights", &Piece::S2NLights);
    field("N2SLights", &Piece::N2SLights);
    field("W2ELights", &Piece::W2ELights);
    field("E2WLights", &Piece::E2WLights);
}

namespace {

// What two sides name goes to the field that these sides name after the turn. Fields that nothing comes to are empty.
template <typename Named>
void Turn(const std::vector<Named>& fields, int quarterTurns) {
    using Value = std::remove_pointer_t<decltype(Named::Field)>;
    // All values are taken out before one is put back; otherwise a write could replace a value
    // that has not moved yet.
    std::vector<Value> values;
    for (const Named& field : fields) values.push_back(std::exchange(*field.Field, {}));
    for (size_t i = 0; i < fields.size(); ++i) {
        const Side from = Turned(fields[i].From, quarterTurns), to = Turned(fields[i].To, quarterTurns);
        // The search has to succeed, since its result is used unchecked. So a list must hold, for
        // each pair of sides, the pairs that quarter turns make of it. After one turn the route in
        // S2WLongTurn goes to W2NLongTurn.
        const auto target =
            std::ranges::find_if(fields, [&](const Named& field) { return field.From == from && field.To == to; });
        *target->Field = std::move(values[i]);
    }
}

}  // namespace

// A second call would turn the fields again and add every route to the inlets and outlets once
// more.
void RoadPiece::init() {
    const int quarterTurns = QuarterTurns(Owner().EulerAngles().y);
    const std::vector<Named<Route>> routes = NamedRoutes();
    Turn(routes, quarterTurns);
    Turn(NamedLights(), quarterTurns);
    for (const Named<Route>& route : routes) {
        // Most templates leave some fields empty, and a copy keeps as many empty ones. Skipping
        // them keeps empty references out of the lists, whose users follow them unchecked.
        if (!*route.Field) continue;
        InletOf(route.From).push_back(*route.Field);
        OutletOf(route.To).push_back(*route.Field);
    }
}

RoadPiece::Routes& RoadPiece::InletOf(Side side) {
    return side == North ? NorthInlet : side == South ? SouthInlet : side == West ? WestInlet : EastInlet;
}

RoadPiece::Routes& RoadPiece::OutletOf(Side side) {
    return side == North ? NorthOutlet : side == South ? SouthOutlet : side == West ? WestOutlet : EastOutlet;
}

std::vector<RoadPiece::Named<RoadPiece::Route>> StraightPiece::NamedRoutes() {
    return {{South, North, &S2N_dir}, {North, South, &N2S_dir}, {West, East, &W2E_dir}, {East, West, &E2W_dir}};
}

// All eight ways between adjoining sides, so each quarter turn leads from one entry to another.
std::vector<RoadPiece::Named<RoadPiece::Route>> TurningPiece::NamedRoutes() {
    return {{South, West, &S2WLongTurn},  {South, East, &S2EShortTurn}, {West, South, &W2SShortTurn},
            {West, North, &W2NLongTurn},  {North, West, &N2WShortTurn}, {North, East, &N2ELongTurn},
            {East, North, &E2NShortTurn}, {East, South, &E2SLongTurn}};
}

std::vector<RoadPiece::Named<RoadPiece::Lights>> Junction::NamedLights() {
    return {{South, North, &S2NLights}, {North, South, &N2SLights}, {West, East, &W2ELights}, {East, West, &E2WLights}};
}

// Lights are named by the side the cars come from: those from the south obey S2NLights even if
// they turn west.
const RoadPiece::Lights* Junction::LightsFrom(Side side) {
    return side == South ? &S2NLights : side == North ? &N2SLights : side == West ? &W2ELights : &E2WLights;
}

}  // namespace game
