#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

#include <array>
#include <vector>

namespace city {
class PedestrianNode;
}

namespace game {

class BlockBorderPoint;

// Says which of a road piece's pedestrian nodes leads where, so that people can walk on to the next piece.
class NodeMark final : public Component {
public:
    using Node = Ref<city::PedestrianNode>;

    Ref<BlockBorderPoint> borderPt;  // whose piece this is
    // First those at the ends of the pavements, in the order of the slots below. Of an unturned piece that lacks a road, the
    // nodes of that road are left out.
    std::vector<Node> PedestrianNodes;

    // By the corner of the piece and the side that it leads to; empty where there is no road.
    Node toConnectedNodes_BottomRight_Bottom, toConnectedNodes_BottomLeft_Bottom;
    Node toConnectedNodes_BottomLeft_Left, toConnectedNodes_TopLeft_Left;
    Node toConnectedNodes_TopLeft_Top, toConnectedNodes_TopRight_Top;
    Node toConnectedNodes_TopRight_Right, toConnectedNodes_BottomRight_Right;

    void init();     // fills the slots, once `borderPt` is known
    void Connect();  // with the pieces above and to the right, whose slots are filled too

private:
    std::array<Node*, 8> Slots();
};

}  // namespace game
