#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <vector>

namespace city {

// A ring of drawn points, and where it can be cut into two streets. A stretch leads to the point of its number.
struct ClosedLine {
    std::vector<Vec3> Points;

    size_t Count() const { return Points.size(); }
    const Vec3& At(size_t i) const { return Points[i % Count()]; }
    const Vec3& Before(size_t i) const { return Points[(i + Count() - 1) % Count()]; }
    float LegAt(size_t i) const;
    float LengthOf(size_t stretch) const { return Distance(At(stretch), Before(stretch)); }
    Vec3 Along(size_t stretch) const { return Normalized(At(stretch) - Before(stretch)); }

    // The radius that the corners at both of its ends can have when so much of it stays straight.
    float RadiusBeside(size_t stretch, float straight) const;
    float RadiusBesideCut(size_t stretch) const;
    // The radii beside the two stretches that are best to cut, added up.
    float RadiusOfCuts(float enough) const;
    // The stretch that leaves its corners enough room, or the most. Of those that are much alike, it is the farthest from the
    // first: no junction fits at a cut, unless the ring can be opened on its other side.
    size_t FindSecondCut(float enough) const;

    // Between many points that lie close together no stretch can be cut. Takes out as few as it can, where the line bends least
    // and far from each other.
    void Thin(float enough);
    // Turns the ring so that its first stretch is the one that leaves the corners at its ends the most room, beside so many
    // straight metres.
    void BeginAtWidest(float straight);
    std::vector<Vec3> Part(size_t from, size_t to) const;  // from the middle of one stretch to that of another one

private:
    ClosedLine Without(size_t i) const;
};

}  // namespace city
