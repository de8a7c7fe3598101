/*
 * Decides which street piece belongs at a border point and which way it faces, then copies that
 * piece into the scene. The streets around the point become four bits, which are compared with
 * turned versions of four basic pieces. decide_road_type() has to run before
 * create_intersections(), which reads the type, direction count and angle it leaves behind.
 */
#include "game/generator/BlockBorderPoint.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/generator/Block.h"
#include "game/generator/CityGen.h"
#include "game/generator/streets/RoadPiece.h"

#include <bit>

namespace game {

COMPONENT(BlockBorderPoint) {}

void BlockBorderPoint::decide_road_type() {
    unsigned sides = 0;  // a bit for each side with a street, from north clockwise
    for (const Side side : AllSides) sides |= (streets[static_cast<int>(side)] ? 1u : 0u) << static_cast<int>(side);
    // An unturned piece leads north and south, or south and west, or everywhere but east.
    struct Kind {
        road_type Type;
        int Directions;
        unsigned Sides;
    };
    constexpr Kind Kinds[] = {{road_type::StraightRoad, 0, 0b0101},
                              {road_type::TurnRoad, 0, 0b1100},
                              {road_type::DefaultCrossRoad, 3, 0b1101},
                              {road_type::DefaultCrossRoad, 4, 0b1111}};
    // Rotates the four bits to the left, so one quarter turn takes north to east; the mask drops
    // what leaves the fourth bit. East and south, 0b0110, are the turn piece 0b1100 after three
    // quarter turns, hence 270 degrees.
    const auto turned = [](unsigned sides, int quarterTurns) {
        return (sides << quarterTurns | sides >> (4 - quarterTurns)) & 15;
    };
    // A street that ends alone has a straight piece.
    if (std::popcount(sides) == 1) sides |= turned(sides, 2);
    // Without streets no kind matches, and the count of 0 left here keeps create_intersections()
    // from placing anything.
    roadType = road_type::DefaultCrossRoad, direction_count = 0, road_rotation_y = 0;
    for (const Kind& kind : Kinds) {
        for (int quarterTurns = 0; quarterTurns < 4; ++quarterTurns) {
            if (turned(kind.Sides, quarterTurns) != sides) continue;
            roadType = kind.Type, direction_count = kind.Directions, road_rotation_y = 90.0f * static_cast<float>(quarterTurns);
            return;
        }
    }
}

void BlockBorderPoint::create_intersections() {
    const auto prefab = [&]() -> const Ref<SceneObject>* {
        // The type is asked first, since straight and turn pieces carry a direction count of 0.
        if (roadType == road_type::StraightRoad) return &myCity->StraightRoad_prefab;
        if (roadType == road_type::TurnRoad) return &myCity->TurnRoad_prefab;
        if (direction_count == 3) return &myCity->T_CrossRoad_prefab;
        return direction_count == 4 ? &myCity->CrossRoad_prefab : nullptr;
    }();
    if (!prefab) return;
    SceneObject& piece = GetStage().Copy(**prefab, myCity->intersection_parent.Get());
    piece.SetPositionAndRotation(Owner().Position(), AngleAxis(road_rotation_y, Up));
    piece.Get<RoadPiece>()->init();
    road = piece;
    hasRoad = true;
}

}  // namespace game
