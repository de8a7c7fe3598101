#pragma once

#include "city/ground/CityLayout.h"
#include "city/ground/Region.h"
#include "engine/render/Mesh.h"

namespace city {

struct AreaLook {
    Color Tint;
    engine::Surface Is;
};
AreaLook LookOf(AreaKind kind);

struct Kerbstone {
    static constexpr float Width = 0.25f;
    static constexpr Color Tint = Rgb(0xB9B4A8);
    static constexpr float GutterWidth = 0.2f;  // in the asphalt before it
    static constexpr Color GutterTint = Rgb(0x55595F);
};

struct MarkedRing {
    Color Tint;
    Ring Outline;
};

// The surfaces of roads: the first step of a layout, and all that a single piece of road needs to be seen.
struct CityGround {
    Region Asphalt;
    Region Streets;  // the asphalt with its pavements; their holes can be built on
    std::vector<MarkedRing> Markings;
    std::vector<Track> Tracks;
    std::vector<Vec2> CrosswalkBars;  // their middles
    bool IsFlat = true;               // all roads lie at height 0

    static CityGround Of(std::span<SceneObject* const> roots, Slopes slopes = Slopes::LeaveOut);
    // Asphalt, pavement and markings, cut into squares. Each track is a tile of its own.
    std::vector<GroundTile> Tiles() const;
};

}  // namespace city
