#pragma once

#include "city/demos/tiles/Sides.h"
#include "engine/scene/Assets.h"

#include <vector>

namespace engine {
class Material;
class MeshRenderer;
}  // namespace engine

namespace city::tiles {

class RuntimeSegment;

// What kind of piece a tile is. Roads shape themselves out of the first five.
enum class PrefabType : int {
    Default,
    Straight,
    Turn,
    TCross,
    Cross,
    DeadEnd,
    Custom1,
    Custom2,
    Custom3,
    Custom4,
    Custom5,
    Custom6,
    Custom7,
};

// How a tile takes part when roads shape themselves; a set.
enum class RecalculationType : int {
    None = 0,
    Self = 1,        // where it is placed, it becomes the piece that fits its neighbours
    Other = 2,       // its neighbours open towards it
    ByNeighbor = 4,  // it changes when a neighbour comes or goes
};
FLAGS(RecalculationType);

struct TileSettings : SettingsAsset {
    float tileSize = 10;  // metres along the side of a cell
};

// Switches and tints all that is seen of a tile.
class RuntimeRoadTileView : public Component {
public:
    std::vector<Ref<MeshRenderer>> renders;  // the first one is its road, of which ghosts and icons are made
    bool Preview = false;                    // its tints let the ground shine through

    void FindRenders();  // all that lie at and below its object
    void SwitchVisibleState(bool isVisible);
    void SwitchAvailableState(bool available);  // red where it cannot stand
    void SetMaterial(Material& material);
    void ResetMaterial();

private:
    std::vector<Ref<Material>> sourceMaterials_;  // while others are shown
    bool currentAvailable_ = true;
};

// A piece of road that covers whole cells of the grid: a template, or a copy of one that was placed.
class RuntimeRoadTile : public Component {
public:
    Ref<TileSettings> tileSettings;
    Ref<RuntimeSegment> runtimeSegment;
    Ref<RuntimeRoadTileView> runtimeRoadTileView;  // may be missing
    Int2 cellSize{1, 1};                           // along its own x and z
    tiles::PrefabType PrefabType = tiles::PrefabType::Default;
    ConnectDirection ConnectionFlags = ConnectDirection::None;  // the sides that carry road while it is not turned
    tiles::RecalculationType RecalculationType = tiles::RecalculationType::None;

    // The factory gives these to templates, and copies keep them.
    int ID = 0;
    int Variant = 0;  // its place among those of its kind
    int Page = 0;     // its container's place in the factory

    // Takes from its object what its file does not name. False, after an error, when it cannot be placed.
    bool Complete();

    bool Has(tiles::RecalculationType way) const { return HasAny(RecalculationType, way); }
    float TileSize() const { return tileSettings->tileSize; }
    // What it covers, and the sides of the world that it opens to, when it is turned like that.
    Int2 CellSizeAt(const Quat& rotation) const;
    ConnectDirection FlagsAt(const Quat& rotation) const;

    Int2 CurrentCellSize() const { return CellSizeAt(Owner().Rotation()); }
    ConnectDirection CurrentFlags() const { return FlagsAt(Owner().Rotation()); }
    Int2 LeftBottom() const;  // its cell with the lowest x and z

    void SwitchVisibleState(bool isVisible) const;
};

}  // namespace city::tiles
