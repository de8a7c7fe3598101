/*
 * Hands out shapes as convex pieces placed in the world. For a shape of many parts, ShapeAt brings
 * the query's bounds into the shape's unscaled space, walks the tree there and places each piece
 * it meets. Tree, hull and deferred solids are made once, on first use, and only read afterwards.
 * Triangles and hulls point into vectors kept here, so such a piece must not outlive its
 * ShapeParts.
 */
#include "engine/physics/shapes/ShapeParts.h"

#include <LinearMath/btConvexHullComputer.h>

namespace engine::physics {

namespace {

Piece PieceOf(const Solid& solid, Piece::Kind kind = Piece::Kind::Box) {
    return {kind, ToBullet(RigidTransform{solid.Center, solid.Rotation}), ToBullet(solid.Half), solid.Radius};
}

// Scales about the shape's origin before placing: a centre at x = 3 with scale 2 and an unturned
// place at x = 10 ends at 16. Points stay unscaled, since the piece carries the scale along.
Piece Placed(Piece piece, const btTransform& place, double scale) {
    piece.Place.getOrigin() *= scale;
    piece.Place = place * piece.Place;
    piece.Half *= scale;
    piece.Radius *= scale;
    piece.Scale = scale;
    return piece;
}

Volume Scaled(const Volume& volume, double scale) { return Volume::FromMM(volume.Mins() * scale, volume.Maxs() * scale); }

bool IsTriangle(const CollisionMesh& mesh, std::span<const uint32_t> indexes) {
    if (std::ranges::max(indexes) >= mesh.Vertices.size()) return false;
    const Vec3& first = mesh.Vertices[indexes[0]];
    const float area = Length(Cross(mesh.Vertices[indexes[1]] - first, mesh.Vertices[indexes[2]] - first));
    return area > 0 && std::isfinite(area);
}

}  // namespace

ShapeParts::ShapeParts(CollisionMesh mesh) : mesh_(std::move(mesh)) {
    for (size_t first = 0; first + 3 <= mesh_.Triangles.size(); first += 3) {
        const auto indexes = std::span(mesh_.Triangles).subspan(first, 3);
        if (!IsTriangle(mesh_, indexes)) continue;
        // Dropped triangles leave no gap, so a piece's index can differ from its triangle's place
        // in the mesh.
        for (const uint32_t index : indexes) corners_.push_back(mesh_.Vertices[index]);
    }
    Measure();
}

ShapeParts::ShapeParts(std::vector<Solid> solids) : solids_(std::move(solids)) { Measure(); }

// The bounds come from the caller, as measuring them would already make the solids.
ShapeParts::ShapeParts(std::function<std::vector<Solid>()> makeSolids, const Volume& bounds)
    : makeSolids_(std::move(makeSolids)), bounds_(bounds) {}

std::span<const Solid> ShapeParts::Solids() const {
    if (makeSolids_) std::call_once(solidsMade_, [this] { solids_ = makeSolids_(); });
    return solids_;
}

void ShapeParts::Measure() {
    bounds_ = Count() > 0 ? At(0).Bounds() : Volume::FromCR(AllAxes(0), 0);
    for (int i = 1; i < Count(); ++i) Merge(bounds_, At(i).Bounds(), bounds_);
}

Piece ShapeParts::At(int index) const {
    if (const std::span<const Solid> solids = Solids(); !solids.empty()) return PieceOf(solids[index]);
    return {.What = Piece::Kind::Triangle, .Points = std::span(corners_).subspan(3 * index, 3)};
}

const btDbvt& ShapeParts::Tree() const {
    std::call_once(treeMade_, [this] {
        // Bullet does not balance while it inserts, and parts come in rows: take them in strides, which scatters them.
        constexpr int64_t Prime = 2'147'483'647;
        // A prime stride larger than the count reaches each index once: with 10 parts it goes 0,
        // 7, 4, 1, 8, 5, 2, 9, 6, 3.
        for (int64_t i = 0; i < Count(); ++i) {
            const auto index = static_cast<int>(i * Prime % Count());
            // The index shares its memory with the node's data pointer and first child; the second
            // child stays null, which marks a leaf.
            tree_.insert(Swept(At(index).Bounds(), AllAxes(0), 1e-3), nullptr)->dataAsInt = index;
        }
        Rebalance(tree_);
    });
    return tree_;
}

Piece ShapeParts::Hull() const {
    std::call_once(hullMade_, [this] {
        btConvexHullComputer computer;
        computer.compute(&corners_[0].x, sizeof(Vec3), static_cast<int>(corners_.size()), 0, 0);
        const int count = computer.vertices.size();
        // The vertices are kept relative to their mean: x = 10 and 14 become -2 and 2 around 12.
        for (int i = 0; i < count; ++i) hullCenter_ += computer.vertices[i] / count;
        for (int i = 0; i < count; ++i) hull_.push_back(FromBullet(computer.vertices[i] - hullCenter_));
    });
    return {.What = Piece::Kind::Hull, .Place = btTransform(btMatrix3x3::getIdentity(), hullCenter_), .Points = hull_};
}

bool ShapeAt::IsOnePiece() const { return !Shape.Parts() || (MeshAsHull && Shape.What() == PhysicsShape::Kind::Mesh); }

Piece ShapeAt::Whole() const {
    switch (Shape.What()) {
        case PhysicsShape::Kind::Mesh:
            return Placed(Shape.Parts()->Hull(), Place, Scale);
        case PhysicsShape::Kind::Cylinder:
            return Placed(PieceOf(Shape.Box(), Piece::Kind::Cylinder), Place, Scale);
        case PhysicsShape::Kind::Plane:
            return Placed(PieceOf(Shape.Box(), Piece::Kind::Plane), Place, Scale);
        default:
            return Placed(PieceOf(Shape.Box()), Place, Scale);
    }
}

Volume ShapeAt::Bounds() const {
    // Reads only the stored bounds, so solids that are yet to be made stay unmade.
    return Shape.Parts() ? Transformed(Scaled(Shape.Parts()->Bounds(), Scale), Place) : Whole().Bounds();
}

void ShapeAt::ForPiecesWithin(const Volume& bounds, Visit visit) const {
    if (IsOnePiece()) return visit(0, Whole());
    const ShapeParts& parts = *Shape.Parts();
    // Undoes the place first and the scale second, the reverse of `Placed`: with scale 2 and an
    // unturned place at x = 10, a bound at 14 becomes 2.
    WalkWithin(parts.Tree(), Scaled(Transformed(bounds, Place.inverse()), 1 / Scale),
               [&](const btDbvtNode& leaf) { visit(leaf.dataAsInt, Placed(parts.At(leaf.dataAsInt), Place, Scale)); });
}

void ShapeAt::ForPiecesAlong(const Volume& start, const btVector3& direction, const double& length, Visit visit) const {
    if (IsOnePiece()) return visit(0, Whole());
    const ShapeParts& parts = *Shape.Parts();
    // The direction shrinks with the shape, so distances stay those of the world.
    const MovingVolume moving(Scaled(Transformed(start, Place.inverse()), 1 / Scale), direction * Place.getBasis() / Scale);
    // `length` stays a reference, so that a `visit` which shortens it also cuts the rest of the
    // walk.
    WalkAlong(parts.Tree(), moving, length,
              [&](const btDbvtNode& leaf) { visit(leaf.dataAsInt, Placed(parts.At(leaf.dataAsInt), Place, Scale)); });
}

}  // namespace engine::physics
