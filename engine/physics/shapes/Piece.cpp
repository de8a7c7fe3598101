#include "engine/physics/shapes/Piece.h"

#include <BulletCollision/CollisionDispatch/btBoxBoxDetector.h>
#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpa2.h>

namespace engine::physics {

namespace {

using Kind = Piece::Kind;

// Nearer than this is touching. Below it, the line between the nearest points tells no direction.
constexpr double Touching = 1e-6;

// The point of the core that lies farthest in a direction, both in the piece's own space.
btVector3 Support(const Piece& piece, const btVector3& direction) {
    const btVector3& half = piece.Half;
    const auto side = [&](int axis) { return direction[axis] >= 0 ? half[axis] : -half[axis]; };
    if (piece.What == Kind::Box) return {side(0), side(1), side(2)};
    if (piece.What == Kind::Cylinder) {
        const double across = std::sqrt(direction.x() * direction.x() + direction.z() * direction.z());
        if (across < 1e-12) return {half.x(), side(1), 0};
        return {direction.x() * half.x() / across, side(1), direction.z() * half.x() / across};
    }
    const auto along = [&](const Vec3& point) { return ToBullet(point).dot(direction); };
    return ToBullet(*std::ranges::max_element(piece.Points, {}, along)) * piece.Scale;
}

// The point of the surface that lies farthest in a direction of length 1.
btVector3 Farthest(const Piece& piece, const btVector3& direction) {
    return piece.Place * Support(piece, direction * piece.Place.getBasis()) + direction * piece.Radius;
}

// A piece as Bullet's GJK and EPA see it.
class ConvexView final : public btConvexInternalShape {
public:
    explicit ConvexView(const Piece& piece) : piece_(piece) {
        m_shapeType = CUSTOM_CONVEX_SHAPE_TYPE;
        m_collisionMargin = piece.Radius;
    }
    btVector3 localGetSupportingVertexWithoutMargin(const btVector3& direction) const override {
        return Support(piece_, direction);
    }
    void batchedUnitVectorGetSupportingVertexWithoutMargin(const btVector3* directions, btVector3* points,
                                                           int count) const override {
        for (int i = 0; i < count; ++i) points[i] = Support(piece_, directions[i]);
    }
    void calculateLocalInertia(btScalar, btVector3& inertia) const override { inertia.setZero(); }
    const char* getName() const override { return "Piece"; }

private:
    const Piece& piece_;
};

Gap GapToPlane(const Piece& piece, const btVector3& normal, const btVector3& onPlane) {
    const btVector3 lowest = Farthest(piece, -normal);
    const double distance = (lowest - onPlane).dot(normal);
    return {distance, normal, lowest - normal * distance};
}

btVector3 PlaneNormal(const Piece& plane) { return plane.Place.getBasis().getColumn(1); }

// Empty when the cores touch: only EPA could tell more, which takes much longer.
std::optional<Gap> Separation(const Piece& a, const Piece& b) {
    if (a.What == Kind::Plane && b.What == Kind::Plane) return Gap{Vast};
    if (a.What == Kind::Plane) return Separation(b, a)->Reversed();
    if (b.What == Kind::Plane) return GapToPlane(a, PlaneNormal(b), b.Place.getOrigin());

    const ConvexView first(a), second(b);
    btGjkEpaSolver2::sResults result;
    const btVector3 guess = (a.Place.getOrigin() - b.Place.getOrigin()) * a.Place.getBasis();
    if (!btGjkEpaSolver2::Distance(&first, a.Place, &second, b.Place, guess, result)) return std::nullopt;
    if (result.distance < Touching) return std::nullopt;
    const btVector3 normal = a.Place.getBasis() * result.normal;
    return Gap{result.distance - a.Radius - b.Radius, normal, result.witnesses[1] + normal * b.Radius};
}

// Conservative advancement: the distance between two convex shapes, one of which moves along a line, is a convex function of
// the way it went. So going on by what the present speed of approach asks for never goes too far, and arrives within a few
// steps.
std::optional<Approach> Advance(const Piece& a, const Piece& b, Gap gap, const btVector3& direction, double length,
                                double clearance) {
    double went = 0;
    for (int step = 0; step < 64; ++step) {
        const double closing = -gap.Normal.dot(direction);
        if (closing <= 1e-12) return std::nullopt;
        const double further = (gap.Distance - clearance) / closing;
        went += further;
        if (static_cast<float>(went) > length) return std::nullopt;

        const Piece moved = a.MovedBy(direction * went);
        const std::optional<Gap> next = Separation(moved, b);
        if (next && next->Distance > clearance + Touching) {
            gap = *next;
            continue;
        }
        if (next) return Approach{went, *next};
        // Sharp shapes that touch have no nearest points any more. They had a moment before.
        const std::optional<Gap> before = Separation(moved.MovedBy(gap.Normal * (100 * Touching)), b);
        return Approach{went, {0, gap.Normal, before ? before->OnSecond : gap.OnFirst() + direction * further}};
    }
    return std::nullopt;  // it passes by within a hair
}

// The points of the core on which a piece can rest, when its support lies in the direction `down`.
void ForCorners(const Piece& piece, const btVector3& down, Callback<void(const btVector3&)> visit) {
    for (const Vec3& point : piece.Points) visit(piece.Place * (ToBullet(point) * piece.Scale));
    if (piece.What == Kind::Cylinder) {
        const btVector3 rim = Support(piece, down * piece.Place.getBasis());
        const double x = rim.x(), z = rim.z();
        for (const double y : {-piece.Half.y(), piece.Half.y()}) {
            for (const btVector3& point : {btVector3(x, y, z), btVector3(-x, y, -z), btVector3(z, y, -x), btVector3(-z, y, x)})
                visit(piece.Place * point);
        }
    }
    if (piece.What != Kind::Box) return;
    const int flatAxes = (piece.Half.x() == 0) | (piece.Half.y() == 0) << 1 | (piece.Half.z() == 0) << 2;
    for (int i = 0; i < 8; ++i)
        if (!(i & flatAxes)) visit(piece.Place * (piece.Half * btVector3(i & 1 ? -1 : 1, i & 2 ? -1 : 1, i & 4 ? -1 : 1)));
}

// The corners of `a` that lie over the face or edge of `b` which `gap` found.
void FindCornerContacts(const Piece& a, const Piece& b, const Gap& gap, double reach, Callback<void(const Gap&)> found) {
    ForCorners(a, -gap.Normal, [&](const btVector3& corner) {
        const double distance = (corner - gap.OnSecond).dot(gap.Normal) - a.Radius;
        if (distance > reach) return;
        const btVector3 below = corner - gap.Normal * (distance + a.Radius);
        if (b.What != Kind::Plane) {
            const std::optional<Gap> fromAbove = Separation(Piece::Ball(below + gap.Normal * Skin, 0), b);
            if (!fromAbove || fromAbove->Distance > Skin * 1.01) return;
        }
        found({distance, gap.Normal, below});
    });
}

bool IsSharpBox(const Piece& piece) { return piece.What == Kind::Box && piece.Radius == 0 && piece.InnerRadius() > 0; }
bool IsBall(const Piece& piece) { return piece.What == Kind::Box && piece.Half.isZero(); }

// Finds points only where the two lie in each other.
void FindBoxContacts(const Piece& a, const Piece& b, Callback<void(const Gap&)> found) {
    struct Collector final : btDiscreteCollisionDetectorInterface::Result {
        Callback<void(const Gap&)> Found;
        void setShapeIdentifiersA(int, int) override {}
        void setShapeIdentifiersB(int, int) override {}
        void addContactPoint(const btVector3& normal, const btVector3& point, btScalar distance) override {
            Found({distance, normal, point});
        }
    } collector;
    collector.Found = found;
    const btBoxShape first(a.Half), second(b.Half);
    btDiscreteCollisionDetectorInterface::ClosestPointInput input;
    input.m_transformA = a.Place;
    input.m_transformB = b.Place;
    btBoxBoxDetector(&first, &second).getClosestPoints(input, collector, nullptr);
}

// What hardly dips below a triangle where the two meet rides on its face. Else it would catch on the edges between the
// triangles of a floor. Elsewhere it may reach far below: a long one on level ground lies under the plane of a triangle that
// falls away beside it.
Gap OverInnerEdges(const Piece& piece, const Piece& triangle, const Gap& gap) {
    const btVector3 normal = TriangleNormal(triangle, piece.Place.getOrigin());
    const auto dipsHere = [&] {
        return gap.Distance < -Skin || Overlap(piece, Piece::Ball(gap.OnFirst() + (gap.Normal - normal) * Skin, 0));
    };
    if (GapToPlane(piece, normal, gap.OnSecond).Distance < -Skin && dipsHere()) return gap;
    return OnFace(piece, triangle, gap);
}

}  // namespace

Piece Piece::Ball(const btVector3& center, double radius) {
    return {.Place = btTransform(btMatrix3x3::getIdentity(), center), .Radius = radius};
}

Piece Piece::MovedBy(const btVector3& way) const {
    Piece moved = *this;
    moved.Place.getOrigin() += way;
    return moved;
}

Volume Piece::Bounds() const {
    if (What == Kind::Plane) return Volume::FromCR(Place.getOrigin(), Vast);
    if (What == Kind::Box) return Volume::FromCE(Place.getOrigin(), Place.getBasis().absolute() * Half + AllAxes(Radius));
    btVector3 min, max;
    for (int i = 0; i < 3; ++i) {
        const btVector3 axis(i == 0, i == 1, i == 2);
        min[i] = Farthest(*this, -axis)[i];
        max[i] = Farthest(*this, axis)[i];
    }
    return Volume::FromMM(min, max);
}

btVector3 TriangleNormal(const Piece& triangle, const btVector3& towards) {
    const auto corner = [&](int i) { return triangle.Place * (ToBullet(triangle.Points[i]) * triangle.Scale); };
    const btVector3 normal = (corner(1) - corner(0)).cross(corner(2) - corner(0)).safeNormalize();
    return normal.dot(towards - corner(0)) < 0 ? -normal : normal;
}

double Piece::InnerRadius() const { return Half[Half.minAxis()] + Radius; }

Gap GapBetween(const Piece& a, const Piece& b) {
    if (const std::optional<Gap> gap = Separation(a, b)) return *gap;
    const ConvexView first(a), second(b);
    btGjkEpaSolver2::sResults result;
    const btVector3 apart = a.Place.getOrigin() - b.Place.getOrigin();
    if (btGjkEpaSolver2::Penetration(&first, a.Place, &second, b.Place, -apart * a.Place.getBasis(), result))
        return {result.distance, a.Place.getBasis() * result.normal, result.witnesses[1]};

    // They only just touch. A little farther apart they have a direction.
    const btVector3 away = b.What == Kind::Triangle ? TriangleNormal(b, a.Place.getOrigin()) : btVector3(apart).safeNormalize();
    const Gap near = Separation(a.MovedBy(away * 1e-3), b).value_or(Gap{0, away, Farthest(a, -away)});
    return {-a.Radius - b.Radius, near.Normal, near.OnSecond};
}

Gap OnFace(const Piece& piece, const Piece& triangle, const Gap& gap) {
    const btVector3 normal = TriangleNormal(triangle, piece.Place.getOrigin());
    const double height = gap.Distance * gap.Normal.dot(normal);
    const btVector3 core = gap.OnFirst() + gap.Normal * piece.Radius;
    return {height, normal, core - normal * (piece.Radius + height)};
}

bool Overlap(const Piece& a, const Piece& b) {
    const std::optional<Gap> gap = Separation(a, b);
    return !gap || gap->Distance <= Touching;
}

std::optional<Approach> Sweep(const Piece& a, const Piece& b, const btVector3& direction, double length) {
    const std::optional<Gap> gap = Separation(a, b);
    if (!gap || gap->Distance <= Touching) return Approach{0, {0, -direction, gap ? gap->OnSecond : a.Place.getOrigin()}};
    std::optional<Approach> approach = Advance(a, b, *gap, direction, length, 0);
    if (approach && b.What == Kind::Triangle && IsBall(a) && a.Radius == 0)
        approach->There.Normal = TriangleNormal(b, a.Place.getOrigin());
    return approach;
}

std::optional<Approach> SweepClear(const Piece& a, const Piece& b, const btVector3& direction, double length,
                                   double clearance) {
    const Gap gap = GapBetween(a, b);
    if (gap.Distance > clearance + Touching) return Advance(a, b, gap, direction, length, clearance);
    constexpr double Parallel = 1e-4;
    if (gap.Normal.dot(direction) > -Parallel) return std::nullopt;
    return Approach{0, gap};
}

void FindContacts(const Piece& a, const Piece& b, double reach, Callback<void(const Gap&)> found) {
    const auto reversed = [&](const Gap& gap) { found(gap.Reversed()); };
    if (a.What > b.What) return FindContacts(b, a, reach, reversed);
    if (IsSharpBox(a) && IsSharpBox(b)) return FindBoxContacts(a, b, found);

    Gap gap = GapBetween(a, b);
    if (gap.Distance > reach) return;
    if (b.What == Kind::Plane) return FindCornerContacts(a, b, gap, reach, found);
    if (b.What == Kind::Triangle) gap = OverInnerEdges(a, b, gap);
    found(gap);
    if (IsBall(a) || IsBall(b)) return;
    FindCornerContacts(a, b, gap, reach, found);
    FindCornerContacts(b, a, gap.Reversed(), reach, reversed);
}

}  // namespace engine::physics
