#pragma once

#include "city/ground/CityLayout.h"
#include "city/ground/FootprintGrid.h"
#include "city/road/CityRoads.h"
#include "city/road/RoadParent.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

namespace city {

// What lies at a point of the plane; none in a crack between areas.
inline std::optional<AreaKind> AreaAt(const CityLayout& layout, Vec2 point) {
    for (const GroundTile& tile : layout.Tiles) {
        if (!tile.Bounds.Touches({point, point})) continue;
        for (const GroundArea& area : tile.Areas) {
            if (IsInside(area.Outline, point)) return area.Kind;
        }
    }
    return std::nullopt;
}

inline FootprintGrid SolidsOf(const CityLayout& layout) {
    FootprintGrid solids;
    for (const BlockLayout& block : layout.Blocks) {
        for (const Solid& solid : SolidsOf(block)) solids.Add(FootprintOf(solid));
    }
    return solids;
}

// Roads on an editing stage, which a test may change before it asks for their layout.
struct LaidCity {
    LogCapture Log;
    engine::Stage Stage{StageMode::Editing};
    RoadParent& Roads;

    explicit LaidCity(const CityRoadsPlan& plan) : Roads(BuildCityRoads(Stage, plan)) {}
    std::span<SceneObject* const> Roots() { return Stage.ActiveScene().Roots(); }
    CityLayout Layout() { return CityLayout::Of(Roots()).value(); }
};

}  // namespace city
