// Which border points streets join.
#include "engine/base/Log.h"
#include "engine/scene/SceneObject.h"
#include "game/generator/Block.h"
#include "game/generator/BlockBorderPoint.h"
#include "game/generator/CityGen.h"
#include "game/generator/streets/RoadPiece.h"

#include <map>

namespace game {

namespace {

// Blocks that meet have points in the same places. The first one counts.
class PointsByPlace {
public:
    explicit PointsByPlace(const Vec3& origin) : origin_(origin) {}
    bool Add(BlockBorderPoint& point) { return points_.try_emplace(PlaceOf(point), &point).second; }
    BlockBorderPoint& At(const BlockBorderPoint& point) const { return *points_.at(PlaceOf(point)); }

private:
    // In decimetres from a point of the grid, so that rounding never parts two points.
    std::pair<long, long> PlaceOf(const BlockBorderPoint& point) const {
        const Vec3 place = (point.Owner().Position() - origin_) * 10.0f;
        return {std::lround(place.x), std::lround(place.z)};
    }
    Vec3 origin_;
    std::map<std::pair<long, long>, BlockBorderPoint*> points_;
};

}  // namespace

bool CityGen::HasRoads() const {
    const std::pair<const char*, const Ref<SceneObject>&> roads[] = {{"CrossRoad_prefab", CrossRoad_prefab},
                                                                     {"T_CrossRoad_prefab", T_CrossRoad_prefab},
                                                                     {"TurnRoad_prefab", TurnRoad_prefab},
                                                                     {"StraightRoad_prefab", StraightRoad_prefab},
                                                                     {"ConnectedRoad_prefab", ConnectedRoad_prefab}};
    for (const auto& [name, road] : roads) {
        if (road && road->Get<RoadPiece>()) continue;
        Log::Error("{}: it has no streets. Its {} needs a road piece on the root.", Name(), name);
        return false;
    }
    if (!routes_parent) Log::Error("{}: it has no streets. Give it a routes_parent.", Name());
    return static_cast<bool>(routes_parent);
}

// Streets run along all sides of each block, and from its middle as its structure says. So each street is named by the blocks
// beside it, and none ends where a block is missing.
void CityGen::BuildStreets() {
    if (!HasRoads()) return;
    PointsByPlace points(Owner().Position() + gridOrigin);
    listOfBorderPoints.clear();
    for (const Ref<_block>& block : listOfBlocks) {
        for (const Ref<BlockBorderPoint>& point : block->borderPoint) {
            if (points.Add(*point)) listOfBorderPoints.push_back(point);
        }
    }
    for (const Ref<_block>& block : listOfBlocks) {
        const auto join = [&](size_t from, size_t to, Side side) {
            BlockBorderPoint &near = points.At(*block->borderPoint[from]), &far = points.At(*block->borderPoint[to]);
            near.streets[static_cast<size_t>(side)] = far;
            far.streets[static_cast<size_t>(Opposite(side))] = near;
        };
        if (block->borderPoint.empty()) continue;  // of an override
        for (const size_t from : {0, 1, 6, 7}) join(from, from + 1, Side::North);
        for (const size_t from : {0, 2, 3, 5}) join(from, from + 3, Side::East);
        constexpr size_t Middle = 4, MiddleOfSide[] = {5, 7, 3, 1};
        for (const Side side : AllSides) {
            if (block->HasStreetTo(side)) join(Middle, MiddleOfSide[static_cast<size_t>(side)], side);
        }
    }
    for (const Ref<BlockBorderPoint>& point : listOfBorderPoints) {
        point->decide_road_type();
        point->create_intersections();
    }
    for (const Ref<BlockBorderPoint>& point : listOfBorderPoints) point->create_connecting_routes();
    ConnectPedestrianNodes();
}

}  // namespace game
