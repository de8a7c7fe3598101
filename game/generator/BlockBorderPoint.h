#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"
#include "game/generator/Side.h"

#include <array>

namespace game {

class _block;
class CityGen;

// One of the nine points of a block, 40 m apart along the world's axes. Where blocks meet they share a place, and the block
// that was made first has its road piece.
class BlockBorderPoint final : public Component {
public:
    enum class road_type : uint8_t { DefaultCrossRoad, TurnRoad, StraightRoad };
    enum class locationDescrip : uint8_t {
        BOTTOM_LEFT,
        MIDDLE_LEFT,
        TOP_LEFT,
        BOTTOM_MIDDLE,
        MIDDLE_MIDDLE,
        TOP_MIDDLE,
        BOTTOM_RIGHT,
        MIDDLE_RIGHT,
        TOP_RIGHT
    };

    Ref<_block> block;
    Ref<CityGen> myCity;
    int index = 0;
    locationDescrip location = locationDescrip::BOTTOM_LEFT;
    // By side: the point at the other end of the street that leaves there, or none. Known before any piece is placed.
    std::array<Ref<BlockBorderPoint>, 4> streets;

    // A DefaultCrossRoad has 3 or 4 directions; without any, no street comes here and there is no piece.
    road_type roadType = road_type::DefaultCrossRoad;
    int direction_count = 0;
    float road_rotation_y = 0;  // degrees: 0, 90, 180 or 270
    Ref<SceneObject> road;      // with a RoadPiece on its root
    bool hasRoad = false;

    void decide_road_type();      // from `streets`
    void create_intersections();  // places the piece
    // In streets/. Places the connecting roads to the north and to the east, and links them with the pieces at both ends.
    // Every piece stands by then.
    void create_connecting_routes();
};

}  // namespace game
