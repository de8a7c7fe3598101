#pragma once

#include "city/ground/Outline.h"
#include "engine/physics/PhysicsShape.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

namespace engine {
class SceneObject;
struct Mesh;
}  // namespace engine

// What stands where in a city. It is worked out from the roads whenever a scene loads, and never stored. The ground is one
// plane at height 0, or a city's `Terrain`; everything stands on it.
namespace city {

enum class AreaKind : uint8_t { Asphalt, Pavement, Yard, Lawn, ParkPath, Country, Water };

// Areas cover the plane and do not overlap. Houses stand on yards.
struct GroundArea {
    AreaKind Kind = AreaKind::Asphalt;
    Ring Outline;  // without holes

    bool operator==(const GroundArea&) const = default;
};

// Paint on the asphalt, and the rails of trams in it. Later ones cover earlier ones.
struct Marking {
    Color Tint;
    uint32_t Corners = 0;  // of its outline

    bool operator==(const Marking&) const = default;
};

// The middle line of a railway. It lies on whatever ground is there, or on a bridge.
using Track = std::vector<Vec3>;
std::vector<Footprint> KeptFreeFor(const Track& track);  // nothing else stands there

// A part of the plane, some hundred metres wide. It is never streamed or culled.
struct GroundTile {
    Extent Bounds;  // around all that it holds; those of neighbours overlap
    std::vector<GroundArea> Areas;
    std::vector<Marking> Markings;
    std::vector<Vec2> MarkingCorners;  // one outline after another: a large city has half a million
    std::vector<Track> Tracks;

    bool operator==(const GroundTile&) const = default;
};

struct Door {
    Vec3 Position{0, 0, 0};  // the middle of its sill, in the wall
    Vec3 Outward{0, 0, 1};   // to the pavement
};

enum class Facade : uint8_t { Windows, Bands, NarrowWindows, WithoutShops };
// How many windows a wall has side by side. A door stands in the middle of such a column.
int CountWindowColumns(Facade facade, float wallLength);

// What stands on a flat roof: the head of a lift, a cooler.
struct RoofBox {
    Footprint Base;
    float Height = 0;
    Color Tint;
};

struct HouseLook {
    static constexpr float RidgeInset = 3.2f, EavesOverhang = 0.35f;  // of a pitched roof, from the walls

    city::Facade Facade = Facade::Windows;
    int Floors = 1;
    Color Walls, Roof;
    float RoofHeight = 0;  // above the walls; 0: the roof is flat
    std::vector<RoofBox> RoofBoxes;
};

struct House {
    Ring Outline;
    float Height = 0;  // of the walls
    HouseLook Look;
    city::Door Door;  // at the height of the floor
    float Base = 0;   // metres of stone below that, on a slope
};

// What a house is to physics: one box, or one for each of its walls where it is no rectangle.
struct HouseBox {
    Footprint Base;
    float Height = 0;
    float Bottom = 0;  // where it begins
};

enum class ThingKind : uint8_t { Linden, Birch, Fir, StreetLamp };

// A tree or a lamp. A lamp reaches over the road along its z.
struct Thing {
    ThingKind Kind = ThingKind::Linden;
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
    float Scale = 1;
};

enum class BlockKind : uint8_t {
    Houses,  // along the streets that enclose it, with gardens inside
    Park,    // lawns, paths and trees
    Lawn,    // with trees, inside a roundabout
    Square,  // no block between streets, but a square of the map with its country trees
};

// The share of the layout that comes and goes with one entity, see CityBlockComponent.
struct BlockLayout {
    BlockKind Kind = BlockKind::Houses;
    Extent Bounds;     // around its land and all that stands on it
    float Height = 0;  // of the tallest solid
    city::Land Land;   // to the pavement's edge; empty for a square
    std::vector<Ring> ParkLawns;
    std::vector<House> Houses;
    std::vector<Thing> Things;
    std::vector<HouseBox> HouseBoxes;
};
// All that stands there, in the world: upright boxes, then capsules.
std::vector<Solid> WallsOf(const BlockLayout& block);
std::vector<Solid> TrunksOf(const BlockLayout& block);
std::vector<Solid> SolidsOf(const BlockLayout& block);  // both
Footprint FootprintOf(const Solid& upright);

struct CityLayout;

// Ends the land around the city.
struct ShoreWall {
    static constexpr float Width = 0.5f, Height = 0.9f;
    static constexpr float Solid = 6;  // metres: no car jumps over it

    static std::vector<engine::Solid> SolidsOf(const CityLayout& layout);
};

// What is worth looking at in a city.
struct CitySights {
    Vec3 Middle{0, 0, 0};
    float Radius = 0;        // metres from the middle to the last street
    Vec3 Crossing{0, 0, 0};  // the one nearest to the middle; without any, the end of a street
    Vec3 Street{0, 0, -10};  // from there to where one of its streets begins
    Vec3 Half{0, 0, 0};      // from the middle to the last streets, in the world's axes

    // Where a flight comes that wants to go so far: it never leaves the city so far behind that it loses it.
    Vec3 StayNear(const Vec3& from, const Vec3& to) const;
    static CitySights Of(std::span<SceneObject* const> roots);
};

// Whether roads with slopes get a layout: one as if they were flat.
enum class Slopes : uint8_t { LeaveOut, Flatten };

// Whether houses, trees and lamps stand there, or only the ground is wanted.
enum class Furnished : uint8_t { Yes, No };

// The ground of a city whose roads have slopes.
struct Terrain {
    std::vector<PhysicsShape> Firm;                 // tile by tile, since cars drive only on a few
    PhysicsShape Bridges;                           // their undersides and parapets, which hide who is below
    float Sea = 0;                                  // no ground is lower
    std::function<float(Vec2)> HeightAt;            // the lowest one, where there are bridges
    std::function<float(const Vec3&)> HeightUnder;  // the ground or the bridge that carries whose feet are about there
    std::function<bool(Vec2)> HasBridge;            // whether a road lies above that one
    std::function<std::vector<Mesh>()> MakeMeshes;  // for who sees it
};

struct BlockPlans;

struct CityLayout {
    std::vector<GroundTile> Tiles;  // the last one is the country
    std::vector<Ring> Kerbs;        // the asphalt lies to their left, the pavement to their right
    std::vector<BlockLayout> Blocks;
    std::vector<Thing> Lamps;  // of the streets; the props room makes them, and they can fall
    std::vector<Ring> Shore;   // where a wall keeps all from the water. The land lies to its left
    CitySights Sights;

    std::optional<city::Terrain> Terrain;  // none: a plane

    float HeightAt(Vec2 place) const { return Terrain ? Terrain->HeightAt(place) : 0; }
    float HeightUnder(const Vec3& feet) const { return Terrain ? Terrain->HeightUnder(feet) : feet.y; }
    bool HasBridgeAt(Vec2 place) const { return Terrain && Terrain->HasBridge(place); }
    std::vector<PhysicsShape> Ground() const { return Terrain ? Terrain->Firm : std::vector{PhysicsShape::Plane()}; }
    void LiftOnto(city::Terrain terrain);  // puts a flat one, with all that stands there, onto hills

    // Of the connected roads, walkways and KeepFree rectangles at and below these objects. None without roads, and none when
    // they have slopes, unless those are flattened: see city/run/Hills.h.
    // An editor, which lays almost the same city again after each change, hands over the plans of the last time, and gets the
    // new ones there. The result is the same without them.
    static std::optional<CityLayout> Of(std::span<SceneObject* const> roots, Slopes slopes = Slopes::LeaveOut,
                                        Furnished furnished = Furnished::Yes, BlockPlans* last = nullptr);
};

}  // namespace city
