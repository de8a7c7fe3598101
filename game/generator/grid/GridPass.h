#pragma once

#include "game/generator/CityGen.h"
#include "game/generator/Pick.h"

#include <optional>

namespace game {

// One pass over the grid, column by column and upwards in each: blocks, river, overrides and the city's edge.
class GridPass {
public:
    explicit GridPass(CityGen& city);
    void Run();

private:
    struct Cell {
        int X, Z;
        Vec3 Unshifted, Middle;
        float Stagger;
        const CityGen::OverrideClass* Override;  // null where there is none
        bool HasRiver;
    };

    void PlaceCell(const Cell& cell);
    void PlaceRiver(const Cell& cell);
    _block* PlaceBlock(const Cell& cell, const Ref<SceneObject>& original, const Quat& rotation, int region);
    void LinkNeighbours() const;

    void PlaceEdge(const Cell& cell);  // in Perimeter.cpp
    void PlaceGaps(const Cell& cell);
    void PlaceBeach(const Cell& cell);
    void PlaceWall(const Ref<SceneObject>& original, const Vec3& position, size_t angle);

    // An empty object stands in for a template that is missing, so that the rest of the city gets built.
    SceneObject& Place(const Ref<SceneObject>& original, const Ref<SceneObject>& parent, const Vec3& position,
                       const Quat& rotation);
    Ref<SceneObject> AnyOf(const std::vector<Ref<SceneObject>>& pieces) const {
        return pieces.empty() ? Ref<SceneObject>() : PickFrom(pieces, city_.random);
    }
    const Quat& Angle(size_t side) const { return city_.placementAngle.at(side); }
    int StaggerOf(int column) const { return city_.staggerOffsetDict.at(column); }
    _block* BlockAt(int x, int z) const;

    CityGen& city_;
    std::optional<int> river_;
    int pierRow_ = -1;
    size_t nextOverride_ = 0;
    std::vector<int> regions_;  // those that have blocks
    int missing_ = 0;
    std::vector<_block*> blocks_;  // column by column; null where there is none
};

}  // namespace game
