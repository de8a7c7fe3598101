/*
 * Links the pavements of neighbouring road pieces. init() sorts the nodes at the ends of a piece
 * into eight slots by corner and side, allowing for the way the piece is turned, and Connect()
 * joins the slots that face each other across two pieces. Every piece has to go through init()
 * before the first Connect(), which reads the slots of its neighbours.
 */
#include "game/generator/streets/NodeMark.h"

#include "city/road/PedestrianNode.h"
#include "engine/scene/Describe.h"
#include "engine/scene/SceneObject.h"
#include "game/generator/BlockBorderPoint.h"

namespace game {

COMPONENT(NodeMark) { field("PedestrianNodes", &NodeMark::PedestrianNodes); }

namespace {

// An empty slot on either side means that there is nothing to join.
void Join(const NodeMark::Node& one, const NodeMark::Node& other) {
    if (one && other) one->AddConnection(other.Get());
}

}  // namespace

// Clockwise from the south: a quarter turn moves each node by two.
std::array<NodeMark::Node*, 8> NodeMark::Slots() {
    return {&toConnectedNodes_BottomRight_Bottom, &toConnectedNodes_BottomLeft_Bottom, &toConnectedNodes_BottomLeft_Left,
            &toConnectedNodes_TopLeft_Left,       &toConnectedNodes_TopLeft_Top,       &toConnectedNodes_TopRight_Top,
            &toConnectedNodes_TopRight_Right,     &toConnectedNodes_BottomRight_Right};
}

void NodeMark::init() {
    const bool isStraight = borderPt->roadType == BlockBorderPoint::road_type::StraightRoad;
    const auto first = static_cast<size_t>(QuarterTurns(borderPt->road_rotation_y)) * 2;
    const auto ends = static_cast<size_t>(borderPt->direction_count > 0 ? 2 * borderPt->direction_count : 4);
    for (size_t i = 0; i < std::min(PedestrianNodes.size(), ends); ++i) {
        // Nodes 2 and 3 of an unturned straight piece go to slots 4 and 5, at its north end. After
        // one quarter turn its nodes 0 to 3 fill slots 2, 3, 6 and 7, to the west and east.
        const size_t unturned = isStraight && i >= 2 ? i + 2 : i;  // it has no road to the west
        *Slots()[(unturned + first) % 8] = PedestrianNodes[i];
    }
}

// Looks only north and east, so that two neighbours are joined once, by the southern or western
// one.
void NodeMark::Connect() {
    const auto markOf = [&](Side side) {
        const Ref<BlockBorderPoint>& other = borderPt->streets[static_cast<size_t>(side)];
        return other && other->hasRoad ? other->road->Get<NodeMark>() : nullptr;
    };
    if (const NodeMark* above = markOf(Side::North)) {
        Join(toConnectedNodes_TopLeft_Top, above->toConnectedNodes_BottomLeft_Bottom);
        Join(toConnectedNodes_TopRight_Top, above->toConnectedNodes_BottomRight_Bottom);
    }
    if (const NodeMark* beside = markOf(Side::East)) {
        Join(toConnectedNodes_TopRight_Right, beside->toConnectedNodes_TopLeft_Left);
        Join(toConnectedNodes_BottomRight_Right, beside->toConnectedNodes_BottomLeft_Left);
    }
}

}  // namespace game
