#include "city/road/PositionHelper.h"

#include "engine/scene/SceneObject.h"

namespace city::PositionHelper {

Int2 WorldToTile(const Vec3& position, float tileSize) {
    return {static_cast<int>(Round(position.x / tileSize)), static_cast<int>(Round(position.z / tileSize))};
}

Vec3 TileToWorld(Int2 tile, float tileSize) {
    return {static_cast<float>(tile.x) * tileSize, 0, static_cast<float>(tile.y) * tileSize};
}

Vec3 GetFlooredPosition(const Vec3& position, float tileSize) { return TileToWorld(WorldToTile(position, tileSize), tileSize); }

Vec3 GetOffsetFromMapTileCenter(Int2 size, float tileSize) {
    return {static_cast<float>(size.x - 1) * tileSize * 0.5f, 0, static_cast<float>(size.y - 1) * tileSize * 0.5f};
}

Int2 GetLeftBottomCellFromObjectPosition(const Vec3& position, Int2 size, float tileSize) {
    return WorldToTile(position - GetOffsetFromMapTileCenter(size, tileSize), tileSize);
}

Vec3 GetObjectPositionFromLeftBottomCell(Int2 cell, Int2 size, float tileSize) {
    return TileToWorld(cell, tileSize) + GetOffsetFromMapTileCenter(size, tileSize);
}

Vec3 GetFlooredObjectPosition(const Vec3& position, Int2 size, float tileSize) {
    const Int2 cell = GetLeftBottomCellFromObjectPosition(position, size, tileSize);
    return GetObjectPositionFromLeftBottomCell(cell, size, tileSize);
}

Int2 GetObjectPositionCellFromObjectPosition(const Vec3& position, Int2 size, float tileSize) {
    return WorldToTile(GetFlooredObjectPosition(position, size, tileSize), tileSize);
}

Vec3 RoundPositionToTile(const Vec3& position, Int2 size, float tileSize) {
    const Vec3 floored = GetFlooredObjectPosition(position, size, tileSize);
    return {floored.x, position.y, floored.z};
}

void RoundObjectPositionToTile(SceneObject& object, Int2 size, float tileSize) {
    object.SetPosition(RoundPositionToTile(object.Position(), size, tileSize));
}

}  // namespace city::PositionHelper
