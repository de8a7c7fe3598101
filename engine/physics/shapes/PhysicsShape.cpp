/*
 * Builds collision shapes, answers where they lie, and works out the mass properties of a body
 * made of them. A shape is either one solid, kept in box_, or shared parts with box_ as the box
 * around them. MassOf takes the solids as equally dense and sums volume, centre and inertia about
 * the body's origin; only then does it move the result to the centre of mass and scale it to the
 * given kilograms.
 */
#include "engine/physics/PhysicsShape.h"

#include "engine/physics/shapes/ShapeParts.h"

#include <glm/common.hpp>
#include <glm/gtc/quaternion.hpp>

namespace engine {

using namespace physics;

namespace {

Solid WithoutNegativeSizes(const Solid& solid) {
    return {solid.Center, solid.Rotation, glm::max(solid.Half, Zero), std::max(solid.Radius, 0.0f)};
}

// One solid without finite bounds is dropped and the others stay, so the list may end up empty.
std::vector<Solid> Sound(std::vector<Solid> solids) {
    for (Solid& solid : solids) solid = WithoutNegativeSizes(solid);
    std::erase_if(solids, [](const Solid& solid) { return !solid.GetBounds().IsFinite(); });
    return solids;
}

struct Lump {
    double Volume;
    btVector3 Inertia;  // of a kilogram, about its own axes
};

Lump BoxLump(const btVector3& half) {
    const btVector3 square = half * half;
    // Half sizes 1, 2, 3 give a volume of 48, and (4 + 9) / 3 = 4.33 about x.
    return {8 * half.x() * half.y() * half.z(),
            btVector3(square.y() + square.z(), square.x() + square.z(), square.x() + square.y()) / 3};
}

Lump CylinderLump(double radius, double half) {
    const double across = radius * radius / 4 + half * half / 3;
    return {SIMD_2_PI * radius * radius * half, {across, radius * radius / 2, across}};
}

// A cylinder, and half a ball at each end.
Lump CapsuleLump(double radius, double half) {
    const Lump middle = CylinderLump(radius, half);
    const double ends = SIMD_PI * radius * radius * radius * 4 / 3, along = 0.4 * radius * radius;
    // Each half ball has its centre of mass 3/8 of the radius beyond the end of the cylinder, so
    // moving it out by `half` adds half² + 2 * half * 3/8 * radius. Radius 1 and half 1 give 0.4 +
    // 1 + 0.75 = 2.15.
    const double across = along + half * half + 0.75 * half * radius;
    const double volume = middle.Volume + ends;
    return {volume, (middle.Inertia * middle.Volume + btVector3(across, along, across) * ends) / volume};
}

// Rounded boxes and meshes count as the box around them.
Lump LumpOf(PhysicsShape::Kind kind, const Solid& solid) {
    if (kind == PhysicsShape::Kind::Cylinder) return CylinderLump(solid.Half.x, solid.Half.y);
    // A ball comes here too, with Half.y 0: the cylinder then has no volume, and 0.4 * radius²
    // remains about each axis.
    if (solid.Radius > 0 && solid.Half.x == 0 && solid.Half.z == 0) return CapsuleLump(solid.Radius, solid.Half.y);
    return BoxLump(ToBullet(solid.Half + solid.Radius));
}

// What a kilogram that lies at an offset adds to the inertia: the parallel axis theorem.
btMatrix3x3 OffsetInertia(const btVector3& offset) {
    const btMatrix3x3 outer(offset * offset.x(), offset * offset.y(), offset * offset.z());
    // An offset of 2 along x gives 0, 4, 4 on the diagonal: nothing is added about the line of the
    // offset itself.
    return btMatrix3x3::getIdentity() * offset.length2() - outer;
}

// Makes the tensor diagonal, and gives the axes in which it is. A symmetric body keeps its own, whatever rounding did.
btQuaternion TurnToPrincipalAxes(btMatrix3x3& inertia) {
    // Measured against the trace, so it suits bodies of any size. Between two equal moments even a
    // tiny leftover would turn the axes by 45 degrees.
    const double negligible = 1e-5 * (inertia[0][0] + inertia[1][1] + inertia[2][2]);
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column)
            if (row != column && std::abs(inertia[row][column]) < negligible) inertia[row][column] = 0;
    }
    btMatrix3x3 axes;
    inertia.diagonalize(axes, 1e-6, 20);
    btQuaternion rotation;
    axes.getRotation(rotation);
    return rotation;
}

}  // namespace

SolidBounds Solid::GetBounds() const {
    const glm::mat3 axes = glm::mat3_cast(Rotation);
    // Includes a margin of 1 cm on every side.
    Vec3 reach(Radius + 0.01f);
    for (int i = 0; i < 3; ++i) reach += glm::abs(axes[i]) * Half[i];
    return {Center - reach, Center + reach};
}

PhysicsShape::PhysicsShape(Kind kind, const Solid& box) : kind_(kind), box_(WithoutNegativeSizes(box)) {}

PhysicsShape::PhysicsShape(Kind kind, std::shared_ptr<const ShapeParts> parts) {
    // The kind is set only together with the parts, because Mesh() dereferences parts_ without
    // asking once the kind is Mesh.
    if (parts->Count() == 0) return;
    kind_ = kind;
    box_ = {.Center = FromBullet(parts->Bounds().Center()), .Half = FromBullet(parts->Bounds().Extents())};
    parts_ = std::move(parts);
}

PhysicsShape PhysicsShape::Of(const Solid& solid) { return {Kind::Solid, solid}; }

PhysicsShape PhysicsShape::Box(const Vec3& size, const RigidTransform& place) {
    return Of({place.Position, place.Rotation, size * 0.5f});
}

PhysicsShape PhysicsShape::Sphere(float radius, const Vec3& center) { return Of({.Center = center, .Radius = radius}); }

PhysicsShape PhysicsShape::Capsule(float radius, float height, const RigidTransform& place) {
    // Half reaches to the centres of the round ends: radius 0.5 and height 2 leave 0.5. A height
    // below twice the radius would make it negative; the constructor cuts that to 0, which leaves
    // a ball.
    return Of({place.Position, place.Rotation, {0, height * 0.5f - radius, 0}, radius});
}

PhysicsShape PhysicsShape::Cylinder(float radius, float height, const RigidTransform& place) {
    return {Kind::Cylinder, Solid{place.Position, place.Rotation, {radius, height * 0.5f, radius}}};
}

PhysicsShape PhysicsShape::Plane(const RigidTransform& place) { return {Kind::Plane, Solid{place.Position, place.Rotation}}; }

PhysicsShape PhysicsShape::Mesh(CollisionMesh mesh) { return {Kind::Mesh, std::make_shared<ShapeParts>(std::move(mesh))}; }

PhysicsShape PhysicsShape::Solids(std::vector<Solid> solids) {
    return {Kind::Solids, std::make_shared<ShapeParts>(Sound(std::move(solids)))};
}

PhysicsShape PhysicsShape::SolidsWhenNeeded(std::function<std::vector<Solid>()> make) {
    // Runs `make` once at once, for the bounds and to learn whether there is anything. Later calls
    // must give solids that fit these bounds.
    PhysicsShape shape = Solids(make());
    if (shape.parts_) {
        const auto makeSound = [make = std::move(make)] { return Sound(make()); };
        shape.parts_ = std::make_shared<ShapeParts>(makeSound, shape.parts_->Bounds());
    }
    return shape;
}

std::span<const Solid> PhysicsShape::Solids() const {
    // Points into this shape, so the span must not outlive it.
    if (kind_ == Kind::Solid) return {&box_, 1};
    return parts_ ? parts_->Solids() : std::span<const Solid>();
}

const CollisionMesh* PhysicsShape::Mesh() const { return kind_ == Kind::Mesh ? &parts_->Mesh() : nullptr; }

SolidBounds PhysicsShape::BoundsAt(const RigidTransform& place) const {
    return FromBullet(ShapeAt{*this, ToBullet(place)}.Bounds());
}

Vec3 PhysicsShape::NearestPoint(const RigidTransform& place, const Vec3& point) const {
    const ShapeAt shape{*this, ToBullet(place)};
    const Piece probe = Piece::Ball(ToBullet(point), 0);
    Gap nearest{Vast};
    // Ever larger bounds, until the nearest piece so far lies within them.
    for (double reach = 1; reach < 4 * Vast; reach *= 4) {
        shape.ForPiecesWithin(Volume::FromCR(ToBullet(point), reach), [&](int, const Piece& piece) {
            const Gap gap = GapBetween(probe, piece);
            if (gap.Distance < nearest.Distance) nearest = gap;
        });
        // The search volume is a cube, so a piece found in its corner may be farther than one
        // outside. At reach 1, a gap of 1.3 does not count yet, as another piece may lie 1.1
        // straight ahead; reach 4 settles it.
        if (nearest.Distance <= reach) return nearest.Distance > 0 ? FromBullet(nearest.OnSecond) : point;
    }
    return point;
}

BodyMass MassOf(std::span<const PlacedShape> shapes, float kilograms, const std::optional<Vec3>& center) {
    double volume = 0;
    btVector3 middle(0, 0, 0);
    btMatrix3x3 inertia = btMatrix3x3::getIdentity() * 0;  // about the body's origin at first
    for (const auto& [shape, place] : shapes) {
        // Shapes without solids of their own, such as cylinders, count through their box.
        for (const Solid& solid : shape.Solids().empty() ? std::span(&shape.Box(), 1) : shape.Solids()) {
            const Lump lump = LumpOf(shape.What(), solid);
            const btTransform at = ToBullet(place) * ToBullet(RigidTransform{solid.Center, solid.Rotation});
            volume += lump.Volume;
            middle += at.getOrigin() * lump.Volume;
            inertia += (at.getBasis().scaled(lump.Inertia).timesTranspose(at.getBasis()) + OffsetInertia(at.getOrigin())) *
                       lump.Volume;
        }
    }
    const float inverseMass = kilograms > 0 ? 1 / kilograms : 0;
    // Negated as a whole, so that NaN ends up here as well. The fallback turns like a ball of
    // radius 0.5: 0.4 * 0.25 = 0.1 for each kilogram, hence the 10.
    if (!(volume > 0 && std::isfinite(volume + middle.length2())))
        return {{center.value_or(Zero)}, inverseMass, Vec3(10 * inverseMass)};

    // The centre must be averaged before its offset is taken out of the inertia. A cube of size 2
    // at x = 3 has 9.67 about the origin's y axis; less 9, its own 0.67 remains.
    middle /= volume;
    inertia = inertia * (1 / volume) - OffsetInertia(middle);
    const btQuaternion axes = TurnToPrincipalAxes(inertia);
    const Vec3 diagonal = FromBullet(btVector3(inertia[0][0], inertia[1][1], inertia[2][2]));
    // A given centre replaces only the position; the inertia stays the one about the computed
    // centre. The lower limit avoids dividing by 0.
    return {
        {center.value_or(FromBullet(middle)), FromBullet(axes)}, inverseMass, inverseMass / glm::max(diagonal, Vec3(1e-8f))};
}

BodyMass MassOf(const PhysicsShape& shape, float kilograms, const std::optional<Vec3>& center) {
    const PlacedShape placed{shape};
    return MassOf({&placed, 1}, kilograms, center);
}

}  // namespace engine
