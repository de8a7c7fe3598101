/*
 * Holds the settings of a city and runs the steps that build it. OnEnable() makes the holder
 * objects that are not set, and Generate() fills them: SpawnBlocks() checks the content, seeds the
 * random generator, lets a GridPass lay the grid, then sets up the districts, refreshes the lists
 * and builds the streets; vehicles come last. The grid and the districts draw from the same
 * generator, so an added, dropped or moved draw changes what comes after it. The Clear methods
 * empty the holders before a city is generated again.
 */
#include "game/generator/CityGen.h"

#include "engine/base/Log.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/Wire.h"
#include "engine/scene/Describe.h"
#include "engine/scene/DestroyChildren.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"
#include "game/generator/Block.h"
#include "game/generator/BlockBorderPoint.h"
#include "game/generator/BuildingMarkers.h"
#include "game/generator/District.h"
#include "game/generator/FindInScene.h"
#include "game/generator/PopulationControl.h"
#include "game/generator/Regions.h"
#include "game/generator/grid/GridPass.h"

namespace game {

using OverrideClass = CityGen::OverrideClass;
using CityPerimeterPrefabs = CityGen::CityPerimeterPrefabs;

// A cell with an override gets neither a block from the regions nor a piece of the river.
RECORD(OverrideClass) {
    field("GridXPosition", &OverrideClass::GridXPosition).Help("The column");
    field("GrivdZPosition", &OverrideClass::GrivdZPosition).Help("The row");
    field("GridRotation", &OverrideClass::GridRotation);
    field("Block", &OverrideClass::Block);
}

RECORD(CityPerimeterPrefabs) {
    using T = CityPerimeterPrefabs;
    field("prefabEdge", &T::prefabEdge);
    field("prefabEdgeGap", &T::prefabEdgeGap).Help("Between two edges; the first one, unless the generator draws");
    field("prefabCorner", &T::prefabCorner);
    field("PrefabEdgeOuter", &T::PrefabEdgeOuter).Help("Of a column that reaches half a block out of the city");
    field("PrefabEdgeInner", &T::PrefabEdgeInner).Help("Of one that ends half a block before the others");
    field("RiverEnd", &T::RiverEnd);
    field("RiverEndInner", &T::RiverEndInner);
    field("RiverEndOuter", &T::RiverEndOuter);
    field("Rivermiddle", &T::Rivermiddle);
    field("BeachFiller", &T::BeachFiller).Help("Between two beaches");
    field("BeachEdge", &T::BeachEdge);
    field("Pier", &T::Pier).Help("A beach with a pier");
    field("BeachEdgeEnd", &T::BeachEdgeEnd);
}

COMPONENT(CityGen) {
    field("seed", &CityGen::seed).Help("With the world's name and the generator's position it decides what the city is like");
    field("gridX", &CityGen::gridX).Range(1, 50).Help("Columns");
    field("gridZ", &CityGen::gridZ).Range(1, 50).Help("Rows");
    field("gridOrigin", &CityGen::gridOrigin).Unit("m").Help("The middle of the first cell");
    // Half of it, cut to whole metres, is also how far a column may be shifted against its
    // neighbours.
    field("gridOffset", &CityGen::gridOffset).Range(2, 1000).Unit("m").Help("From block to block; templates are made for 80");
    field("generateOnEnable", &CityGen::generateOnEnable).Help("For a scene without a ManageGenerate");
    field("cityEdgeWalls", &CityGen::cityEdgeWalls);
    field("hasBeach", &CityGen::hasBeach).Help("On the right, in place of the wall");
    field("hasPier", &CityGen::hasPier).ShowIf("hasBeach");
    field("hasExit", &CityGen::hasExit).Help("Gap pieces are drawn from their list");
    field("AddRiver", &CityGen::AddRiver).Help("In place of one column. It takes two rows");
    // With at least three columns, GridPass then overwrites RiverPositionX with a column it draws.
    field("RiverPositionRandom", &CityGen::RiverPositionRandom).ShowIf("AddRiver");
    field("RiverPositionX", &CityGen::RiverPositionX).ShowIf("AddRiver");
    field("regions", &CityGen::_regions);
    field("districtData", &CityGen::_districtData);
    field("blockPopulationData", &CityGen::_blockPopulationData);
    field("cityPerimeterPrefabs", &CityGen::cityPerimeterPrefabs);
    field("placementAngle", &CityGen::placementAngle).Help("Of the left, top, right and bottom side");
    field("Overrides", &CityGen::Overrides).Help("Sorted by column and row");
    field("randFlip", &CityGen::randFlip).Range(-1, 1).Help("-1 mirrors houses at corners that come before all others");
    field("intersection_parent", &CityGen::intersection_parent).Help("Without it there are no streets");
    field("routes_parent", &CityGen::routes_parent);
    field("CrossRoad_prefab", &CityGen::CrossRoad_prefab);
    field("T_CrossRoad_prefab", &CityGen::T_CrossRoad_prefab);
    field("TurnRoad_prefab", &CityGen::TurnRoad_prefab);
    field("StraightRoad_prefab", &CityGen::StraightRoad_prefab);
    field("ConnectedRoad_prefab", &CityGen::ConnectedRoad_prefab);
    field("VehicleNum", &CityGen::VehicleNum).Range(0, 10000);
    field("vehicle_lst", &CityGen::vehicle_lst);
    field("GeneratedBlocks", &CityGen::GeneratedBlocks).Help("These four are made unless they are set");
    field("Perimeter", &CityGen::Perimeter);
    field("GeneratedBuildings", &CityGen::GeneratedBuildings);
    field("BuildingEmptySceneObject", &CityGen::BuildingEmptySceneObject);
    field.Order(-100);  // its holders exist before the city is made
}

// Changes the settings only; the action itself places nothing in the scene.
EDIT_ACTION(CityGen, "Another layout", [](CityGen& city) {
    ++city.seed;
    city.RandomValues();
});
EDIT_ACTION(CityGen, "River on or off", &CityGen::GenerateRiver);
EDIT_ACTION(CityGen, "Clear places of interest", &CityGen::ClearPOIs);

namespace {

// An unset holder is passed over. The holder itself stays, so references to it still hold for the
// next city.
void Clear(const Ref<SceneObject>& holder) {
    if (holder) DestroyChildrenNow(*holder);
}

// Cities of different positions have nothing in common, nor have those of different worlds. A world may lie elsewhere each time
// it opens, so there its name counts, and only the position within it.
uint32_t SeedOf(const CityGen& city) {
    const NetworkPlace* world = NetworkPlace::Of(city.Owner());
    uint32_t mixed = static_cast<uint32_t>(city.seed) + static_cast<uint32_t>(world ? StableHash(world->Name()) : 0);
    const Vec3 position = city.Owner().Position() - (world ? world->Origin() : Zero);
    // The multiplication between the axes makes their order count: starting from 0, the position
    // (1, 0, 0) gives the factor squared, but (0, 0, 1) gives 1. Positions are rounded to whole
    // metres, so 10.2 and 10.4 count as the same. Overflow simply wraps, as the arithmetic is
    // unsigned.
    for (const float metres : {position.x, position.y, position.z})
        mixed = mixed * 0x9E3779B1u + static_cast<uint32_t>(std::lround(metres));
    return mixed;
}

}  // namespace

void CityGen::OnCreate() {
    if (!intersection_parent) Log::Information("{}: no intersection_parent, so the city has no streets", Name());
}

void CityGen::OnEnable() {
    const auto make = [&](Ref<SceneObject>& holder, const char* name) {
        // A holder that is already set is kept, whether it was assigned in the scene or made by an
        // earlier enabling.
        if (!holder) holder = GetStage().Create(name, &Owner());
    };
    make(GeneratedBlocks, "GeneratedBlocks");
    make(Perimeter, "Perimeter");
    make(GeneratedBuildings, "GeneratedBuildings");
    make(BuildingEmptySceneObject, "BuildingEmptySceneObject");
    // The holders have to exist by now, since GridPass dereferences them as parents of what it
    // places.
    if (generateOnEnable) Generate();
}

// Houses are not made here: ManageGenerate calls GenerateBuildings() afterwards.
void CityGen::Generate() {
    SpawnBlocks();
    SpawnVehicles();
}

// A city needs four angles and at least one region with blocks. GridPass picks from the usable
// regions only, so a few empty ones are reported but do not stop it. Without a usable region it
// would have nothing to pick from, and with fewer angles its lookup by at() would throw.
bool CityGen::HasContent() const {
    const auto hasBlocks = [](const Ref<RegionsData>& region) { return region && !region->Blocks.empty(); };
    if (std::ranges::none_of(_regions, hasBlocks) || placementAngle.size() < 4) {
        Log::Error("{}: there is no city. Give it regions that have blocks, and four placementAngles.", Name());
        return false;
    }
    if (!std::ranges::all_of(_regions, hasBlocks)) Log::Error("{}: some of its regions have no blocks", Name());
    return true;
}

void CityGen::SpawnBlocks() {
    if (!HasContent()) return;
    // Seeding anew at each run makes the draws start from the same point again, whatever was drawn
    // before.
    random = RandomGenerator::FromIndex(SeedOf(*this));
    GridPass(*this).Run();

    // Districts are searched for below the placed blocks, so the grid has to be laid first.
    // Inactive ones are included, which keeps the numbering from depending on what is switched on.
    const std::vector<District*> districts = GeneratedBlocks->GetAllInChildren<District>(/*includeInactive=*/true);
    for (int number = 0; auto* district : districts) district->init_district(_districtData, number++, random);
    listOfBlocks = FindInScene<_block>(*this);
    listOfDistricts = FindInScene<District>(*this);
    if (intersection_parent) BuildStreets();
}

// Draws a new shape from the seed alone, with a generator of its own, so the one used for building
// is left untouched.
void CityGen::RandomValues() {
    RandomGenerator layout = RandomGenerator::FromIndex(static_cast<uint32_t>(seed));
    const auto toss = [&] { return layout.NextFloat() > 0.5f; };
    // The second draw is made only if the first is below 0.66: 0.7 gives 7 columns, 0.5 and then
    // 0.2 gives 3, 0.5 and then 0.5 gives 5. For even draws that is about 34, 22 and 44 percent.
    gridX = layout.NextFloat() >= 0.66f ? 7 : layout.NextFloat() <= 0.33f ? 3 : 5;
    // The upper bound is excluded, so there are 2 to 6 rows. With at least 3 columns, this meets
    // what GridPass demands for a river in a random column.
    gridZ = layout.NextInt(2, 7);
    hasBeach = toss();
    hasPier = toss();
    AddRiver = toss();
    RiverPositionRandom = true;
}

void CityGen::ClearBlocks() { Clear(GeneratedBlocks); }
void CityGen::ClearPerimeter() { Clear(Perimeter); }
void CityGen::ClearBuildings() { Clear(GeneratedBuildings); }
void CityGen::ClearPOIs() {
    // Only the children go; the _poi markers stay and can be filled again.
    for (const Ref<_poi>& place : FindInScene<_poi>(*this)) Clear(place->Owner());
}

void CityGen::CleanRoad() {
    Clear(intersection_parent);
    Clear(routes_parent);
}

}  // namespace game
