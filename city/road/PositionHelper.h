#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

namespace engine {
class SceneObject;
}

// The grid that road segments snap to. A tile is named by its two indexes; an object covers `size` tiles.
namespace city::PositionHelper {

Int2 WorldToTile(const Vec3& position, float tileSize);
Vec3 TileToWorld(Int2 tile, float tileSize);
Vec3 GetFlooredPosition(const Vec3& position, float tileSize);

// From the centre of an object's left bottom tile to its own centre.
Vec3 GetOffsetFromMapTileCenter(Int2 size, float tileSize);
Int2 GetLeftBottomCellFromObjectPosition(const Vec3& position, Int2 size, float tileSize);
Vec3 GetObjectPositionFromLeftBottomCell(Int2 cell, Int2 size, float tileSize);
Vec3 GetFlooredObjectPosition(const Vec3& position, Int2 size, float tileSize);
Int2 GetObjectPositionCellFromObjectPosition(const Vec3& position, Int2 size, float tileSize);

// Keeps the height.
Vec3 RoundPositionToTile(const Vec3& position, Int2 size, float tileSize);
void RoundObjectPositionToTile(SceneObject& object, Int2 size, float tileSize);

}  // namespace city::PositionHelper
