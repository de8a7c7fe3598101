#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"
#include "game/generator/Side.h"

#include <vector>

namespace game {

class WaypointLight;
class WaypointRoute;

// On the root of every road template. Its fields name routes and lights by the sides that they lead from and to: "S2W" from
// south to west. A template that lies unturned fills them in; init() renames them by the way its copy was turned.
class RoadPiece : public Component {
public:
    using Route = Ref<WaypointRoute>;
    using Routes = std::vector<Route>;
    using Lights = std::vector<Ref<WaypointLight>>;

    // By side: the routes that enter the piece there, and those that leave it.
    Routes NorthInlet, SouthInlet, WestInlet, EastInlet;
    Routes NorthOutlet, SouthOutlet, WestOutlet, EastOutlet;

    void init();  // once, right after the piece was placed

    Routes& InletOf(Side side);
    Routes& OutletOf(Side side);
    virtual const Lights* LightsFrom(Side) { return nullptr; }  // for those who come from there

protected:
    template <typename Value>
    struct Named {
        Side From, To;
        Value* Field;
    };
    virtual std::vector<Named<Route>> NamedRoutes() = 0;
    virtual std::vector<Named<Lights>> NamedLights() { return {}; }
};

// A street that goes straight on: the 16 m between two pieces, or a piece where no other street joins.
class StraightPiece : public RoadPiece {
public:
    Route S2N_dir, N2S_dir, W2E_dir, E2W_dir;

private:
    std::vector<Named<Route>> NamedRoutes() override;
};
class ConnectedRoad final : public StraightPiece {};
class StraightRoad final : public StraightPiece {};

// Cars drive on the right, so turns to the left are the long ones.
class TurningPiece : public RoadPiece {
public:
    Route S2WLongTurn, S2EShortTurn, W2SShortTurn, W2NLongTurn, N2WShortTurn, N2ELongTurn, E2NShortTurn, E2SLongTurn;

private:
    std::vector<Named<Route>> NamedRoutes() override;
};
class TurnRoad final : public TurningPiece {};  // unturned, it joins south and west

class Junction : public TurningPiece {
public:
    Lights S2NLights, N2SLights, W2ELights, E2WLights;

    const Lights* LightsFrom(Side side) override;

private:
    std::vector<Named<Lights>> NamedLights() override;
};
class TCrossRoad_3_dir final : public Junction {};  // unturned, it has no road to the east
class XCrossRoad_4_dir final : public Junction {};

}  // namespace game
