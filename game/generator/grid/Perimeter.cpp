// The city's edge: walls along its sides and at its corners, gaps where streets meet it, and the beach.
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "game/generator/CityGate.h"
#include "game/generator/grid/GridPass.h"

namespace game {

namespace {

// The values serve as indices, so they have to keep the order in which placementAngle lists the
// sides.
enum Angles : size_t { LeftSide, TopSide, RightSide, BottomSide };  // in CityGen::placementAngle

}  // namespace

// The piece is placed even if the city is to have no edge walls; its mesh and box colliders are
// then switched off and its gate is deactivated.
void GridPass::PlaceWall(const Ref<SceneObject>& original, const Vec3& position, size_t angle) {
    SceneObject& wall = Place(original, city_.Perimeter, position, Angle(angle));
    if (auto* mesh = wall.Get<MeshRenderer>()) mesh->SetEnabled(city_.cityEdgeWalls);
    for (BoxCollider* collider : wall.GetAll<BoxCollider>()) collider->SetEnabled(city_.cityEdgeWalls);
    if (CityGate* gate = wall.GetInChildren<CityGate>()) gate->Owner().SetActive(city_.cityEdgeWalls);
}

void GridPass::PlaceEdge(const Cell& cell) {
    const CityGen::CityPerimeterPrefabs& pieces = city_.cityPerimeterPrefabs;
    const float half = city_.gridOffset / 2;
    const bool isFirstColumn = cell.X == 0, isLastColumn = cell.X == city_.gridX - 1;
    const bool isFirstRow = cell.Z == 0, isLastRow = cell.Z == city_.gridZ - 1;
    // The outer columns are never shifted, as 0 is even and Run() excludes the last, so the
    // unshifted middle will do for both sides.
    if (isFirstColumn) PlaceWall(pieces.prefabEdge, cell.Unshifted - Right * half, LeftSide);

    const Vec3 right = cell.Unshifted + Right * half;
    if (city_.hasBeach) {
        // Drawn for every cell; that of the last column's first one counts. Neither the first nor the last row has a pier.
        const int drawn = city_.hasPier && city_.gridZ > 2 ? city_.random.NextInt(1, city_.gridZ - 1) : -1;
        // Noted at the first row and read again by the rows above it, which works because Run()
        // finishes one column before it starts the next. The value -1 fits no row.
        if (isFirstRow) pierRow_ = drawn;
        if (isLastColumn) Place(cell.Z == pierRow_ ? pieces.Pier : pieces.BeachEdge, city_.Perimeter, right, Angle(RightSide));
    } else if (isLastColumn) {
        PlaceWall(pieces.prefabEdge, right, RightSide);
    }

    // outward is 1 at the top and -1 at the bottom, so its product with the shift is positive
    // where the column sticks out. With blocks of 80 and a shift of 40, the top piece lies 80
    // beyond the unshifted middle of the last cell, and the bottom piece right on that of the
    // first.
    const auto placeEnd = [&](float outward, size_t angle) {
        const bool reachesOut = cell.Stagger * outward > 0;
        const Ref<SceneObject>& edge = cell.Stagger == 0 ? pieces.prefabEdge
                                       : reachesOut      ? pieces.PrefabEdgeOuter
                                                         : pieces.PrefabEdgeInner;
        PlaceWall(edge, cell.Middle + Forward * (half * outward), angle);
    };
    // A river has end pieces of its own, which PlaceRiver() puts at these two rows.
    if (isLastRow && !cell.HasRiver) placeEnd(1, TopSide);
    if (isFirstRow && !cell.HasRiver) placeEnd(-1, BottomSide);

    // These are separate tests, not a chain, because in a grid of one row or column a single cell
    // has several corners.
    if (isFirstColumn && isFirstRow) PlaceWall(pieces.prefabCorner, cell.Unshifted + Vec3(-half, 0, -half), LeftSide);
    if (isLastColumn && isFirstRow) PlaceWall(pieces.prefabCorner, cell.Unshifted + Vec3(half, 0, -half), BottomSide);
    if (isFirstColumn && isLastRow) PlaceWall(pieces.prefabCorner, cell.Unshifted + Vec3(-half, 0, half), TopSide);
    if (isLastColumn && isLastRow) PlaceWall(pieces.prefabCorner, cell.Unshifted + Vec3(half, 0, half), RightSide);
}

// Between two columns that are not shifted, and between two rows. The ends of a shifted column need none.
void GridPass::PlaceGaps(const Cell& cell) {
    const std::vector<Ref<SceneObject>>& gaps = city_.cityPerimeterPrefabs.prefabEdgeGap;
    // An empty list gives an unset reference, which Place() counts as missing.
    const Ref<SceneObject> gap = city_.hasExit || gaps.empty() ? AnyOf(gaps) : gaps[0];
    const float half = city_.gridOffset / 2;
    const bool isLastColumn = cell.X == city_.gridX - 1, isLastRow = cell.Z == city_.gridZ - 1;
    const auto placeBoth = [&](float z, size_t angle) {
        // To the right of the last column stands a corner piece.
        if (!isLastColumn) PlaceWall(gap, cell.Unshifted + Vec3(half, 0, z), angle);
        PlaceWall(gap, cell.Unshifted + Vec3(-half, 0, z), angle);
    };
    // Of two adjoining columns one is odd, so the odd ones serve each border once: with five
    // columns, 1 and 3 cover all four borders.
    if (cell.X % 2 == 1 && cell.Stagger == 0) {
        if (isLastRow) placeBoth(half, TopSide);
        if (cell.Z == 0) placeBoth(-half, BottomSide);
    }
    // Each row but the last has its gap at its upper border, so five rows give four gaps on a
    // side.
    if (isLastRow) return;
    if (cell.X == 0) PlaceWall(gap, cell.Unshifted + Vec3(-half, 0, half), LeftSide);
    if (isLastColumn && !city_.hasBeach) PlaceWall(gap, cell.Unshifted + Vec3(half, 0, half), RightSide);
}

void GridPass::PlaceBeach(const Cell& cell) {
    const CityGen::CityPerimeterPrefabs& pieces = city_.cityPerimeterPrefabs;
    const float half = city_.gridOffset / 2;
    const bool isLastRow = cell.Z == city_.gridZ - 1;
    // Joints lie at the upper border of each row, and the last row closes the beach instead. Three
    // rows give a mirrored end, two fillers and an end.
    Place(isLastRow ? pieces.BeachEdgeEnd : pieces.BeachFiller, city_.Perimeter, cell.Unshifted + Vec3(half, 0, half),
          Angle(RightSide));
    if (cell.Z == 0) {
        // A scale of -1 along z mirrors the piece, so one template serves for both ends.
        Place(pieces.BeachEdgeEnd, city_.Perimeter, cell.Unshifted + Vec3(half, 0, -half), Angle(RightSide))
            .SetLocalScale({1, 1, -1});
    }
}

}  // namespace game
