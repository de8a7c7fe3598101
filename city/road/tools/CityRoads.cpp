#include "city/road/CityRoads.h"

#include "city/road/CityEditorBookmarks.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadPicture.h"
#include "city/road/tools/TestSceneRoadGenerator.h"
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/Memory.h"
#include "engine/base/OutputFile.h"
#include "engine/render/Picture.h"
#include "engine/scene/GeneratedBy.h"
#include "engine/scene/Stage.h"

namespace city {

RoadParent& LayCityRoads(Stage& stage, const CityRoadsPlan& plan) {
    const double bytesOfCrossing = 270e3 + 65e3 * plan.Lanes;  // measured: as objects and baked at once, with its block
    ExpectMemory(bytesOfCrossing * plan.Columns * plan.Rows, fmt::format("{} x {} crossings", plan.Columns, plan.Rows));

    RoadParent& parent = stage.Create("Roads").Add<RoadParent>();
    parent.connectCrosswalks = true;

    SceneObject& tool = stage.Create("RoadGenerator");
    auto& generator = tool.Add<TestSceneRoadGenerator>();
    generator.roadParent = parent;
    const auto templates = [](const std::string& lanes) {
        const std::string folder = CityEditorBookmarks::CITY_EDITOR_CONFIGS_PATH;
        return Assets::Load<RoadGeneratorPrefabContainer>(folder + "RoadGenerator" + lanes);
    };
    generator.roadGeneratorPrefabContainer = templates(fmt::format("{}", plan.Lanes));
    if (plan.SideLanes > 0 && plan.SideLanes < plan.Lanes) {
        generator.avenueEvery = plan.AvenueEvery;
        generator.sideStreetPrefabContainer = templates(fmt::format("{}", plan.SideLanes));
        generator.avenueAndSideStreetPrefabContainer = templates(fmt::format("{}x{}", plan.Lanes, plan.SideLanes));
    }
    generator.squareCount = plan.Columns;
    generator.rowCount = plan.Rows;
    generator.missingStreets = plan.MissingStreets;
    generator.seed = plan.Seed;
    generator.addGraphicsRoad = false;
    generator.createOffset = plan.StreetLength;
    if (generator.roadGeneratorPrefabContainer) {
        const auto* crossroad = generator.roadGeneratorPrefabContainer->generatorPrefabDictionary.Find(SegmentType::Crossroad);
        if (crossroad && crossroad->Prefab) generator.createOffset += 2 * crossroad->Prefab->crossroadWidth;
    }
    generator.LaySegments();
    DestroyNow(&tool);
    return parent;
}

RoadParent& BuildCityRoads(Stage& stage, const CityRoadsPlan& plan) {
    RoadParent& roads = LayCityRoads(stage, plan);
    roads.ConnectSegments();
    roads.ConnectPedestrianNodes();
    roads.BakePathData();
    return roads;
}

namespace {

bool SavePicture(const Stage& stage, const std::string& file, const RoadPictureSettings& settings, const PictureView& view) {
    DrawList list;
    DrawRoads(stage, list, settings);
    return Picture::Of(list, view).Save(file);
}

// The command that saves the same scene again.
std::string SavingCommand(std::span<const std::string> arguments) {
    std::string command = "generate-city";
    for (size_t i = 0; i < arguments.size(); ++i) {
        if (arguments[i] == "--picture") ++i;
        else if (arguments[i] != "--overwrite") command += " " + arguments[i];
    }
    return command + " --overwrite";
}

int GenerateCity(std::span<const std::string> arguments) {
    Options options(arguments);
    if (!options.Has("--side-lanes")) options.Refuse({"--avenue-every"}, "without --side-lanes");
    if (!options.Has("--save")) options.Refuse({"--overwrite"}, "without --save");
    CityRoadsPlan plan;
    plan.Columns = options.Number("--columns", 3, 2, 200);
    plan.Rows = options.Number("--rows", plan.Columns, 2, 200);
    plan.Lanes = options.Number("--lanes", 1, 1, 3);
    if (plan.Lanes == 1) options.Refuse({"--side-lanes"}, "without --lanes 2 or 3");
    plan.SideLanes = options.Number("--side-lanes", 0, 0, plan.Lanes - 1);
    plan.AvenueEvery = options.Number("--avenue-every", 3, 1, 200);
    plan.StreetLength = static_cast<float>(options.Number("--street", plan.Columns * plan.Rows > 100 ? 200 : 100, 20, 2000));
    plan.MissingStreets = static_cast<float>(options.Number("--missing", 0, 0, 25)) / 100;
    plan.Seed = options.Number("--seed", 1, 0, 1000000);
    const std::string scene = options.Text("--save", "");
    const std::string picture = options.Text("--picture", scene.empty() ? "roads.png" : "");
    const bool overwrites = options.Flag("--overwrite");
    options.ExpectNoMore();
    if (!scene.empty() && !overwrites && Assets::Exists(scene))
        throw UsageError(fmt::format("{}/{} is already there. --overwrite replaces it", Assets::Root(), scene));
    if (!picture.empty()) OutputFile::ExpectWritable(picture);

    Stage stage(StageMode::Editing);
    BuildCityRoads(stage, plan);
    const GeneratedBy generated(SavingCommand(arguments));
    if (!scene.empty() && !stage.SaveScene(stage.ActiveScene(), scene)) return 1;
    return picture.empty() || SavePicture(stage, picture, {}, {}) ? 0 : 1;
}
COMMAND("generate-city",
        "[--columns N] [--rows N] [--lanes 1-3] [--side-lanes 1-2 --avenue-every N] [--street METRES] [--missing PERCENT] "
        "[--seed N] [--save SCENE [--overwrite]] [--picture FILE]",
        "Builds the roads of a city, and draws them or saves them below content/", GenerateCity);

int DrawCity(std::span<const std::string> arguments) {
    Options options(arguments);
    if (!options.Has("--size")) options.Refuse({"--x", "--z"}, "without --size");
    const std::string picture = options.Text("--picture", "roads.png");
    const int x = options.Number("--x", 0, -100000, 100000);
    const int z = options.Number("--z", 0, -100000, 100000);
    const int size = options.Number("--size", 0, 1, 100000);
    RoadPictureSettings settings;
    settings.Seconds = static_cast<float>(options.Number("--seconds", 0, 0, 100000));
    settings.Paths = !options.Flag("--no-paths");
    settings.Pedestrians = !options.Flag("--no-pedestrians");
    const std::string scene = options.Next("scene");
    options.ExpectNoMore();

    Stage stage(StageMode::Editing);
    if (!stage.LoadScene(scene)) return 1;
    PictureView view;
    if (size > 0) {
        view.Center = Vec3(x, 0, z);
        view.Extent = Vec2(size, size);
    }
    return SavePicture(stage, picture, settings, view) ? 0 : 1;
}
COMMAND("draw-roads", "SCENE [--picture FILE] [--x N --z N --size METRES] [--seconds N] [--no-paths] [--no-pedestrians]",
        "Draws a city's roads from above", DrawCity);

}  // namespace

}  // namespace city
