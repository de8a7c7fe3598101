#pragma once

#include "engine/render/MeshList.h"

#include <vector>

namespace engine {

// The way from the eye to the player whom a camera opens for, and how what stands there makes room.
class SightLine {
public:
    SightLine(const Viewpoint& from, const PlayerInView& player);

    // Nothing is in the way that ends farther from the eye.
    float Reach() const { return length_ + WidestCut(); }

    struct Cut {
        bool IsOpened = false;  // the shaders look at each pixel
        uint8_t Style = 0;      // of the instance: how much all of it thins out
    };
    Cut Of(const PlacedMesh& thing, bool isPerson, const PlacedMesh* whole = nullptr) const;
    float ThinnessOfPuff(const Vec3& center, float radius) const;

private:
    // How much all of something thins out that has no walls. None when it is too wide for that.
    std::optional<float> ThinnessOfThing(const PlacedMesh& thing) const;
    float WidestCut() const;
    bool HangsBetween(const MeshBounds& bounds) const;
    float DepthIn(const Placement& place, const MeshBounds& bounds, float end = 1, const Vec3& width = Zero) const;
    // Of what stands upright, a post or a person: how far off the line, over its top and before the player that begins and
    // ends to count. In metres.
    struct Edges {
        Vec2 Aside, Over, Before;
    };
    float CoverByUpright(const Vec3& foot, float top, const Edges& edges) const;
    float DistanceToUpright(const Vec3& foot, float top) const;  // from the eye
    float ThinnessOfPerson(const Placement& place, const MeshBounds& bounds) const;
    float ThinnessOfCrown(const Vec3& foot) const;
    float ThinnessOfPost(const Vec3& foot, float top) const;
    float ThinnessOfVehicle(const PlacedMesh& thing) const;
    float ThinnessByCover(const PlacedMesh& thing) const;
    float ShareOfPictureNearby(const PlacedMesh& thing) const;

    PlayerInView player_;
    Vec3 eye_, way_;  // the way ends at the player's chest
    float length_;
    std::vector<Vec3> toPlayer_, intoPicture_;  // ways from the eye
    bool seesPastHouses_;
};

}  // namespace engine
