#pragma once

#include "engine/render/MeshList.h"

namespace engine {

struct Footing {
    Vec3 Hips, LeftToes, RightToes;
};

// Legs, and whoever lies, are too thin for the shadow maps. A soft dark spot below ties a person to the ground. Every Person
// has one; this is for people who are drawn in another way. Any thread may add.
class GroundSpot {
public:
    GroundSpot(MeshList& list, const Vec3& ground)
        : list_(list), ground_(ground), distance_(Distance(ground, list.Eyes().Position)) {}

    bool IsSeen() const { return distance_ <= Farthest && list_.Sees(ground_, 1); }
    // Else the toes don't count.
    bool FollowsTheFeet(const Vec3& hips) const { return distance_ < Near || Uprightness(hips) < 1; }
    void Add(const Footing& footing, float darkness = 1) const;  // in the world

private:
    static constexpr float Near = 20, Farthest = 90;
    float Uprightness(const Vec3& hips) const { return std::clamp((hips.y - ground_.y - 0.25f) * 4, 0.0f, 1.0f); }

    MeshList& list_;
    Vec3 ground_;
    float distance_;
};

}  // namespace engine
