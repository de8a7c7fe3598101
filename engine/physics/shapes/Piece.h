#pragma once

#include "engine/physics/shapes/Callback.h"
#include "engine/physics/shapes/Tree.h"

#include <optional>
#include <span>

// Every shape consists of convex pieces, and all geometry is done between two of them. Any thread may ask.
namespace engine::physics {

// Pieces that are nearer to each other than this keep their contact points.
inline constexpr double Skin = 0.02;
// Stands for the size of a plane.
inline constexpr double Vast = 1e8;

// A convex core whose surface is moved outwards by a radius.
struct Piece {
    enum class Kind : uint8_t { Box, Cylinder, Hull, Triangle, Plane } What = Kind::Box;
    btTransform Place = btTransform::getIdentity();
    btVector3 Half{0, 0, 0};  // of a box or cylinder
    double Radius = 0;
    std::span<const Vec3> Points;  // of a hull or triangle, before `Scale`
    double Scale = 1;

    static Piece Ball(const btVector3& center, double radius);
    Piece MovedBy(const btVector3& way) const;
    Volume Bounds() const;
    // Of a ball around its middle that lies inside it; 0 where none is known.
    double InnerRadius() const;
};

// How two pieces lie to each other.
struct Gap {
    double Distance = 0;        // below 0: how deep they lie in each other
    btVector3 Normal{0, 1, 0};  // away from the second piece
    btVector3 OnSecond{0, 0, 0};

    btVector3 OnFirst() const { return OnSecond + Normal * Distance; }
    Gap Reversed() const { return {Distance, -Normal, OnFirst()}; }
};

Gap GapBetween(const Piece& a, const Piece& b);
// Of the side on which a point lies.
btVector3 TriangleNormal(const Piece& triangle, const btVector3& towards);
// What meets a triangle at an edge, as if it rode on its face there.
Gap OnFace(const Piece& piece, const Piece& triangle, const Gap& gap);
// Touching is enough.
bool Overlap(const Piece& a, const Piece& b);

struct Approach {
    double Went = 0;
    Gap There;
};
// Moves `a` along a direction of length 1 until it touches `b`. If it does from the start, it went 0 and the normal is against
// the direction.
std::optional<Approach> Sweep(const Piece& a, const Piece& b, const btVector3& direction, double length);
// The same until it is `clearance` away. If it is nearer from the start, it may still go on along `b` or away from it.
std::optional<Approach> SweepClear(const Piece& a, const Piece& b, const btVector3& direction, double length, double clearance);

// The places where the two are nearer than `reach`: enough of them for one to rest on the other.
void FindContacts(const Piece& a, const Piece& b, double reach, Callback<void(const Gap&)> found);

}  // namespace engine::physics
