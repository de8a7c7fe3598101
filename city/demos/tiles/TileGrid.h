#pragma once

#include "city/demos/tiles/RuntimeRoadTile.h"
#include "engine/scene/SerializableDictionary.h"

// The board: which cells there are, what lies on them, and the marks that follow the pointer.
namespace city::tiles {

// What the placer is used for just now. Nothing reacts to the last two yet.
enum class PlacingType : int { None, Add, Remove, VariantSelection, Custom };

// Some cells in a rectangle.
struct Footprint {
    Int2 LeftBottom{0, 0};
    Int2 Size{1, 1};

    template <typename Visit>
    void Each(const Visit& visit) const {  // visit(Int2 cell)
        for (int x = 0; x < Size.x; ++x)
            for (int y = 0; y < Size.y; ++y) visit(LeftBottom + Int2(x, y));
    }
};

class TileGrid : public Component {
public:
    Ref<TileSettings> tileSettings;

    float TileSize() const { return tileSettings->tileSize; }
    // Its cells must be free.
    void AddSegment(RuntimeRoadTile& tile);
    void RemoveSegment(const RuntimeRoadTile& tile);
    RuntimeRoadTile* TryToGetTile(Int2 cell) const;                       // null: the cell is free
    std::vector<RuntimeRoadTile*> GetTiles(const Footprint& area) const;  // each once

private:
    SerializableObjectDictionary<Int2, RuntimeRoadTile> data_;  // an entry for each cell that a tile covers
};

// The map, centred on its object.
class GridBounds : public Component {
public:
    Ref<TileSettings> tileSettings;
    Int2 mapSize{50, 50};  // cells; of an even number one less can be used, so that the middle is a cell

    bool IsAvailable(Int2 cell) const;
    bool IsAvailable(const Footprint& area) const;
};

class GridSceneView : public Component {
public:
    Ref<SceneObject> gridPrefab, removeCellPrefab;

    void SetPlacingType(PlacingType newPlacingType);
    void SetPosition(const Vec3& position);
    void SetRemoveColor(bool isOverlapped);  // red over a tile

    void OnCreate() override;

private:
    Ref<SceneObject> grid_, removeCellObject_;
};

}  // namespace city::tiles
