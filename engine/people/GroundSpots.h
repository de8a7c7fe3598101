#pragma once

#include "engine/render/MeshList.h"

namespace engine {

struct Footing {
    Vec3 Hips, LeftToes, RightToes;
};

// Legs are too thin for the shadow maps. A soft dark spot below them ties a person to the ground. Every Person has one; this is
// for people who are drawn in another way. Any thread may add.
class GroundSpot {
public:
    GroundSpot(MeshList& list, const Vec3& ground)
        : list_(list), ground_(ground), distance_(Distance(ground, list.Eyes().Position)) {}

    bool IsSeen() const { return distance_ <= Farthest && list_.Sees(ground_, 1); }
    bool FollowsTheFeet() const { return distance_ < Near; }  // else the toes don't count
    // In the world. Whoever lies has none.
    void Add(const Footing& footing, float darkness = 1) const;

private:
    static constexpr float Near = 20, Farthest = 90;

    MeshList& list_;
    Vec3 ground_;
    float distance_;
};

}  // namespace engine
