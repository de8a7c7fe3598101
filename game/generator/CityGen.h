#pragma once

#include "engine/base/Random.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <map>
#include <vector>

namespace game {

class BlockBorderPoint;
class BuildingData;
class District;
class DistrictData;
class PopulationControl;
class RegionsData;
class _block;
class _building;
class _buildingLarge;
class _poi;

// Lays out a city below itself: a grid of blocks, of which odd columns may be shifted by half a block, a wall or a beach
// around them, streets, and houses. Every peer makes its own, and all get the same: whatever is left to chance comes from
// `random`, in a fixed order.
class CityGen final : public Component {
public:
    struct OverrideClass {  // a known block at a known cell
        int GridXPosition = 0, GrivdZPosition = 0;
        Quat GridRotation = Identity;
        Ref<SceneObject> Block;
    };
    struct CityPerimeterPrefabs {
        Ref<SceneObject> prefabEdge, prefabCorner, PrefabEdgeOuter, PrefabEdgeInner;
        std::vector<Ref<SceneObject>> prefabEdgeGap;
        Ref<SceneObject> RiverEnd, RiverEndInner, RiverEndOuter;
        std::vector<Ref<SceneObject>> Rivermiddle;
        Ref<SceneObject> BeachFiller, BeachEdge, Pier, BeachEdgeEnd;
    };

    int seed = 1;  // with the world's name and the generator's position in it, this decides what the city is like
    int gridX = 5, gridZ = 5;
    Vec3 gridOrigin{0};     // the middle of the first cell, seen from the generator
    float gridOffset = 80;  // from block to block
    bool generateOnEnable = false;
    bool cityEdgeWalls = false, hasBeach = false, hasPier = false, hasExit = false;
    bool AddRiver = false, RiverPositionRandom = false;
    int RiverPositionX = 5;
    std::vector<Ref<RegionsData>> _regions;
    std::vector<Ref<DistrictData>> _districtData;
    std::vector<Ref<PopulationControl>> _blockPopulationData;
    CityPerimeterPrefabs cityPerimeterPrefabs;
    std::vector<Quat> placementAngle;      // of the left, top, right and bottom side; blocks take one of the first three
    std::vector<OverrideClass> Overrides;  // column by column, and upwards in each
    int randFlip = 1;                      // 1 or -1: whether the small house made last is mirrored

    // Road pieces have a RoadPiece on their roots. Without `intersection_parent` there are no streets.
    Ref<SceneObject> intersection_parent, routes_parent;
    Ref<SceneObject> CrossRoad_prefab, T_CrossRoad_prefab, TurnRoad_prefab, StraightRoad_prefab, ConnectedRoad_prefab;
    int VehicleNum = 5;  // how many connecting roads send out cars
    std::vector<Ref<SceneObject>> vehicle_lst;

    // What was made.
    RandomGenerator random{1};
    std::map<int, int> staggerOffsetDict;  // by column, in metres
    Ref<SceneObject> GeneratedBlocks, Perimeter, GeneratedBuildings, BuildingEmptySceneObject;
    std::vector<Ref<_block>> listOfBlocks;
    std::vector<Ref<District>> listOfDistricts;
    std::vector<Ref<_building>> listOfBuildings;
    std::vector<Ref<_buildingLarge>> listOfLargeBuildings;
    std::vector<Ref<_poi>> listOfPOIs;
    std::vector<Ref<BlockBorderPoint>> listOfBorderPoints;  // one for each place

    void Generate();  // SpawnBlocks, then SpawnVehicles
    void SpawnBlocks();
    void GenerateBuildings();
    void RandomValues();  // a layout that follows from the seed, for tools
    void GenerateRiver() { AddRiver = !AddRiver; }
    void ClearBlocks();
    void ClearPerimeter();
    void ClearBuildings();
    void ClearPOIs();
    void CleanRoad();  // also a city that lacks the parents of streets

    // In streets/. The first gives connecting roads their vehicles, and draws from `random`. The second joins the footpaths
    // of all road pieces, by their NodeMarks.
    void SpawnVehicles();
    void ConnectPedestrianNodes();

    void OnCreate() override;
    void OnEnable() override;

private:
    bool HasContent() const;  // these two say so when not
    bool HasRoads() const;
    void BuildStreets();
    const RegionsData* RegionOf(const Component& marker, std::vector<Ref<BuildingData>> RegionsData::*recipes) const;
};

}  // namespace game
