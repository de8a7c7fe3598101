// Writes what the generated city is made of, streets and cars aside, and the city of the open world.
#include "engine/base/Commands.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/GeneratedBy.h"
#include "engine/scene/Layers.h"
#include "game/generator/District.h"
#include "game/generator/ManageGenerate.h"
#include "game/generator/PopulationControl.h"
#include "game/generator/Regions.h"
#include "game/generator/TrafficLightSystem.h"
#include "game/generator/content/CityParts.h"

#include <fmt/core.h>

namespace game {

namespace {

// The order of the result is that of the list below. WriteCity takes the middle mix by its index,
// so a new one belongs at the end.
std::vector<Ref<PopulationControl>> WritePopulations(TemplateWriter& writer) {
    struct Mix {
        const char* Name;
        float Lower, Middle, High, Gangsters;
    };
    std::vector<Ref<PopulationControl>> written;
    // The four shares of a mix add up to 100, as in 55 + 35 + 5 + 5.
    for (const Mix& mix : {Mix{"Workers", 55, 35, 5, 5}, Mix{"Townspeople", 25, 55, 15, 5}, Mix{"Wealthy", 5, 40, 53, 2}}) {
        PopulationControl& population = Assets::Create<PopulationControl>(mix.Name);
        population.lowerClass = mix.Lower, population.middleClass = mix.Middle;
        population.highClass = mix.High, population.gangsterClass = mix.Gangsters;
        // From here on the weights are the same for each mix. Every list again adds up to 100, as
        // in 34 + 33 + 33.
        population.raceWeights = {34, 33, 33};
        population.religionWeights = {30, 20, 15, 10, 10, 10, 5};
        population.sexualityWeights = {85, 5, 5, 5};
        population.genderWeights = {48, 48, 2, 2};
        population.behaviourWeights = {40, 25, 15, 10, 10};
        written.push_back(writer.Save(population, "People/"));
    }
    return written;
}

std::vector<Ref<DistrictData>> WriteDistricts(TemplateWriter& writer, size_t count) {
    std::vector<Ref<DistrictData>> written;
    for (size_t level = 0; level < count; ++level) {
        DistrictData& data = Assets::Create<DistrictData>(fmt::format("District{}", level));
        // The volume falls by 50 with each level: 200, 150, 100, 50. A fifth level would be at 0.
        data.volume = 200 - 50 * static_cast<int>(level);
        written.push_back(writer.Save(data, "People/"));
    }
    return written;
}

void WriteCity(TemplateWriter& writer) {
    // These come first, because the known blocks, the regions and the edge are all handed
    // references to them.
    const StreetThings things = WriteThings(writer);
    const std::vector<Ref<PopulationControl>> populations = WritePopulations(writer);
    const KnownBlocks known = WriteKnownBlocks(writer, things, /*people=*/populations[1]);

    SceneObject& root = writer.Start("City");
    root.Add<TrafficLightController>();
    NavMeshSurface& surface = root.Add<NavMeshSurface>();
    // The saved template has no blocks yet, just a ground that the mesh ignores, so there is
    // nothing to build from at the start. The manager gets the surface below.
    surface.buildOnStart = false;
    surface.layers = ~Layers::MaskOf("Car");           // traffic has set out by then
    surface.TileSize = 20, surface.tilesPerFrame = 8;  // short frames for those who play meanwhile
    ManageGenerate& manager = root.Add<ManageGenerate>();
    CityGen& city = root.Add<CityGen>();
    manager.generateCity = city, manager.aISurface = surface;  // a scene may have several cities
    city.gridOrigin = Vec3(-2, 0, -2) * city.gridOffset;       // the third block of the third column lies in the middle
    city.cityEdgeWalls = city.hasBeach = city.hasPier = city.hasExit = city.AddRiver = true;
    city.RiverPositionX = 3;
    city._regions = WriteRegions(writer, things);
    // There are as many districts as regions, so the regions have to be written before this line.
    city._districtData = WriteDistricts(writer, city._regions.size());
    city._blockPopulationData = populations;
    city.cityPerimeterPrefabs = WriteEdge(writer, things);
    for (const float yaw : {0, 90, 180, 270}) city.placementAngle.push_back(AngleAxis(yaw, Up));
    // The square takes cell 2, 2, which gridOrigin puts in the middle: -2 + 2 = 0. The bridge has
    // the same first index as RiverPositionX, so if the river moves, the bridge has to move with
    // it.
    city.Overrides = {{2, 1, Identity, known.Plots}, {2, 2, Identity, known.Square}, {3, 2, Identity, known.Bridge}};

    const auto road = [](const char* name) { return Assets::LoadTemplate(fmt::format("Generated/Roads/{}", name)); };
    city.CrossRoad_prefab = road("CrossRoad");
    city.T_CrossRoad_prefab = road("TCrossRoad");
    city.TurnRoad_prefab = road("TurnRoad");
    city.StraightRoad_prefab = road("StraightRoad");
    city.ConnectedRoad_prefab = road("ConnectedRoad");
    city.VehicleNum = 18;  // each sends out one car of each template: 180 fill the streets, and don't block them
    // A name that is listed twice is twice as frequent: 36 of the 180 cars are saloons, but only
    // 18 are taxis.
    for (const char* car : {"Saloon", "Hatchback", "Estate", "Taxi", "Saloon", "Hatchback", "Van", "Estate", "Pickup", "Lorry"})
        city.vehicle_lst.emplace_back(Assets::LoadTemplate(fmt::format("Generated/Cars/{}", car)));

    // All stand on one plane. Where one can walk is up to the blocks and to the city's edge.
    SceneObject& ground = writer.Child(root, "Ground");
    ground.SetLayer(Layers::IndexOf("Ground"));
    ground.Add<PlaneCollider>();
    ground.Add<NavMeshModifier>().ignore = true;
    // The city keeps references to these three children, so they are made before the root is
    // saved.
    city.intersection_parent = writer.Child(root, "Road pieces");
    city.routes_parent = writer.Child(root, "Connecting roads");
    city.GeneratedBuildings = writer.Child(root, "GeneratedBuildings");
    city.GeneratedBuildings->Add<NavMeshModifier>().area = NavArea::NotWalkable;
    writer.Save(root);
}

// Takes no arguments. The exit code is 0 if the writer is still good after the whole city, else 1.
// The stage is declared before the writer that works on it, and so outlives it.
int CityContentCommand(std::span<const std::string> arguments) {
    Options(arguments).ExpectNoMore();
    const GeneratedBy generated("city-content");
    Stage stage(StageMode::Editing);
    TemplateWriter writer(stage);
    WriteCity(writer);
    return writer.IsGood() ? 0 : 1;
}
COMMAND("city-content", "", "Writes the blocks, houses and walls of the generated city into content/", CityContentCommand);

}  // namespace

}  // namespace game
