#pragma once

#include "engine/render/MeshList.h"

#include <vector>

namespace engine {

// Something that thins out, or a vehicle or a person who may.
struct ThinnedThing {
    PlacedMesh Thing;
    uint8_t Thinness;                     // as bits of the style
    const SceneObject* Object = nullptr;  // see InstanceDraft::SetObject
};

// The way from the eye to the player whom a camera opens for, and how what stands there makes room.
//
// A wall, or whatever else is as large, gets a hole around him: the shaders look at each pixel. Everything else thins out as a
// whole, the more the more of him it hides, and is gone before it fills the picture. Both shares are counted by lines from the
// eye that it blocks.
class SightLine {
public:
    struct Earlier {
        std::vector<ThinnedThing> Thinned;
        double Seconds = 0;  // since that picture; none: there was none
    };
    SightLine(const Viewpoint& from, const PlayerInView& player, Earlier earlier);

    static constexpr float ThinnestVehicle = 0.75f;  // one also wants to see what stands there

    // Nothing is in the way that ends farther from the eye.
    float Reach() const { return length_ + WidestCut(); }

    struct Cut {
        bool IsOpened = false;  // it thins out, or may have a hole
        uint8_t Style = 0;      // of the instance: how much all of it thins out
    };
    Cut Of(const PlacedMesh& thing, bool isPerson = false) const;
    bool IsHis(const Vec3& place) const;  // what he wears, holds or sits in, and who sits there beside him
    float ThinnessOfPuff(const Vec3& center, float radius) const;

private:
    // So thin a thing has to be, and so thin it may stay if it was: what sways a little would flicker.
    using Range = Vec2;
    uint8_t ByAndBy(const PlacedMesh& thing, const Range& thinness, bool isTraveller) const;  // a person or a vehicle
    struct Manner {
        float Most = 1;            // so thin it gets when it hides the player
        bool IsEntered = true;     // cameras pass through it
        Vec2 Near{0.6f, 1.2f};     // metres before the eye at which such a thing is gone, and at which it is whole
        bool IsBulky = false;      // it may fill the picture from farther away
        bool IsVehicle = false;    // it may do so from below the eye of a camera that looks down
        bool ReachesOver = false;  // a crown may hide a car that stands below it
        Vec2 Hides{0.2f, 0.5f};    // so much of the player when it begins to thin out, and at most: his shins may be hidden
    };
    Range ThinnessOfBody(const PlacedMesh& body, const Manner& manner) const;
    Range ThinnessOf(const PlacedMesh& thing, const MeshBounds& bounds, bool isPerson) const;
    struct InBox;
    InBox Within(const PlacedMesh& body) const;
    float DistanceFromEye(const PlacedMesh& body) const;
    bool Burns(const PlacedMesh& vehicle) const;
    bool ComesNear(const PlacedMesh& body, float margin) const;
    bool HangsOverhead(const MeshBounds& bounds) const;
    bool HangsBetween(const MeshBounds& bounds) const;
    float WidestCut() const { return std::max(PlayerInView::RoofOpening.y, player_.Opening); }

    PlayerInView player_;
    Vec3 eye_, way_;  // the way ends at the player's chest
    float length_;
    std::vector<Vec3> toPlayer_, intoPicture_;  // lines from the eye
    std::vector<Vec3> toMiddle_;                // of him or his car. The others end before it
    std::vector<Vec3> toAim_;                   // where that is: his shots begin beside him, and pass whatever is nearer
    std::vector<Vec3> ontoStreet_;              // likewise, and longer; none where the eye is behind the player's shoulder
    std::vector<Vec3> fires_;
    bool seesPastHouses_;
    Earlier earlier_;
};

}  // namespace engine
