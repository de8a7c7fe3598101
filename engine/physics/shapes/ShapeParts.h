#pragma once

#include "engine/physics/PhysicsShape.h"
#include "engine/physics/shapes/Piece.h"

#include <mutex>

namespace engine::physics {

// The triangles of a mesh or the solids of a list. What only collisions need is worked out when the first one comes near: most
// houses of a city never see one.
class ShapeParts {
public:
    explicit ShapeParts(CollisionMesh mesh);
    explicit ShapeParts(std::vector<Solid> solids);
    ShapeParts(std::function<std::vector<Solid>()> makeSolids, const Volume& bounds);

    const CollisionMesh& Mesh() const { return mesh_; }
    std::span<const Solid> Solids() const;
    int Count() const { return static_cast<int>(Solids().size() + corners_.size() / 3); }
    const Volume& Bounds() const { return bounds_; }

    Piece At(int index) const;
    const btDbvt& Tree() const;  // its leaves hold the indexes
    Piece Hull() const;

private:
    void Measure();

    CollisionMesh mesh_;
    std::vector<Vec3> corners_;                       // three for each triangle
    std::function<std::vector<Solid>()> makeSolids_;  // null when they were there from the start
    Volume bounds_;

    mutable std::once_flag solidsMade_, treeMade_, hullMade_;
    mutable std::vector<Solid> solids_;
    mutable btDbvt tree_;
    mutable std::vector<Vec3> hull_;
    mutable btVector3 hullCenter_{0, 0, 0};
};

// A shape where it is right now.
struct ShapeAt {
    const PhysicsShape& Shape;
    btTransform Place;
    double Scale = 1;
    bool MeshAsHull = false;

    using Visit = Callback<void(int index, const Piece& piece)>;

    bool IsOnePiece() const;
    Piece Whole() const;  // of a shape that is one piece
    Volume Bounds() const;
    // The pieces that may lie within the bounds, or that the bounds may meet on their way. `visit` may shorten `length`.
    void ForPiecesWithin(const Volume& bounds, Visit visit) const;
    void ForPiecesAlong(const Volume& start, const btVector3& direction, const double& length, Visit visit) const;
};

}  // namespace engine::physics
