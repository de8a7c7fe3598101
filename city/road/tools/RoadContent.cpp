#include "city/road/tools/RoadContent.h"

#include "city/road/CityEditorBookmarks.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/ParkingStreets.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficLightFrame.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/road/lights/LightStates.h"
#include "city/road/splines/RSGeneratorConfig.h"
#include "city/road/tools/TestSceneRoadGenerator.h"
#include "engine/base/Commands.h"
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/GeneratedBy.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

using namespace CityEditorBookmarks;

// Builds templates one after the other; later ones refer to earlier ones.
class ContentWriter {
public:
    explicit ContentWriter(Stage& stage) : stage_(stage) {}

    bool Write() {
        WritePath();
        WritePedestrianNode();
        WriteTrafficNode();
        WriteLights();
        WriteSettings();
        WriteRoadSegment();
        for (int lanes = 1; lanes <= 3; ++lanes) {
            for (int sideLanes = 1; sideLanes <= lanes; ++sideLanes) WriteSegments(lanes, sideLanes);
            WriteParkingStreet(lanes);
        }
        return good_;
    }

private:
    // The saved template, to be referred to.
    template <typename T>
    T* Save(SceneObject& root, const std::string& path) {
        good_ &= Assets::SaveTemplate(root, path);
        DestroyNow(&root);
        SceneObject* saved = Assets::LoadTemplate(path);
        return saved ? saved->Get<T>() : nullptr;
    }
    void Save(SettingsAsset& asset, const std::string& path) { good_ &= Assets::Save(asset, path); }

    SceneObject& Child(SceneObject& parent, const char* name, const Vec3& position = Zero) {
        SceneObject& child = stage_.Create(name, &parent);
        child.SetLocalPosition(position);
        return child;
    }

    void WritePath() {
        SceneObject& root = stage_.Create("Path");
        Path& path = root.Add<Path>();
        path.nodesParent = Child(root, "Nodes");
        path.wayPointsParent = Child(root, "WayPoints");
        // Streets need a limit, too: only cars that have one slow down for a lower one ahead.
        path.pathSpeedLimit = RoadSegmentSettings().straightRoadPathSpeedLimit;
        path_ = Save<Path>(root, PATH_PREFAB_PATH);
    }

    PedestrianNode& AddPedestrianNode(SceneObject& object) {
        object.SetLayer(Layers::IndexOf("PedestrianNode"));
        CapsuleCollider& collider = object.Add<CapsuleCollider>();
        collider.SetRadius(0.5f);
        collider.SetHeight(2);
        return object.Add<PedestrianNode>();
    }

    void WritePedestrianNode() {
        SceneObject& root = stage_.Create("PedestrianNode");
        AddPedestrianNode(root);
        pedestrianNode_ = Save<PedestrianNode>(root, PEDESTRIAN_NODE_PREFAB_PATH);
    }

    void WriteTrafficNode() {
        SceneObject& root = stage_.Create("TrafficNode");
        root.SetLayer(Layers::IndexOf("TrafficNode"));
        BoxCollider& collider = root.Add<BoxCollider>();
        collider.SetCenter({0, 0.5f, 0});
        collider.SetSize({8, 2, 1});
        TrafficNode& node = root.Add<TrafficNode>();
        node.pathPrefab = path_;
        node.pathParent = Child(root, "Paths");
        TrafficNodeCrosswalk& crosswalk = root.Add<TrafficNodeCrosswalk>();
        node.trafficNodeCrosswalk = crosswalk;
        crosswalk.pedestrianNode1 = AddPedestrianNode(Child(root, "PedestrianNode1"));
        crosswalk.pedestrianNode2 = AddPedestrianNode(Child(root, "PedestrianNode2"));
        crosswalk.pedestrianNode1->connectedTrafficNode = node;
        crosswalk.pedestrianNode2->connectedTrafficNode = node;
        trafficNode_ = Save<TrafficNode>(root, TRAFFIC_NODE_PREFAB_PATH);
    }

    // Lamps that look along `yaw`. Index 0: the road that the post stands at, 1: the road that crosses it.
    void AddFrame(TrafficLightObject& post, float yaw, int lightIndex, float height, bool yellow, const char* mesh = "Lamp") {
        SceneObject& object = Child(post.Owner(), "Frame", {0, height, 0});
        object.SetName(fmt::format("Frame{}", post.Owner().ChildCount()));
        object.SetLocalRotation(AngleAxis(yaw, Up));
        TrafficLightFrame& frame = object.Add<TrafficLightFrame>();
        frame.trafficLightObject = post;
        frame.initialLightIndex = lightIndex;
        object.Add<MeshRenderer>().mesh = yellow ? "TrafficLightHead" : "PedestrianLightHead";
        const auto lamp = [&](const std::string& name, float y) {
            SceneObject& light = Child(object, name.c_str(), {0, y, 0.15f});
            MeshRenderer& look = light.Add<MeshRenderer>();
            look.mesh = mesh;
            look.material = name + "Lamp";
            return Ref<SceneObject>(light);
        };
        frame.redLight = lamp("Red", 0.6f);
        if (yellow) frame.yellowLight = lamp("Yellow", 0.3f);
        frame.greenLight = lamp("Green", 0);
    }

    TrafficLightObject* WritePost(const char* name, std::initializer_list<std::pair<float, int>> frames, bool pedestrian) {
        SceneObject& root = stage_.Create(name);
        TrafficLightObject& post = root.Add<TrafficLightObject>();
        root.Add<MeshRenderer>().mesh = pedestrian ? "PedestrianLightPost" : "TrafficLightPost";
        for (const auto& [yaw, index] : frames) AddFrame(post, yaw, index, pedestrian ? 2.2f : 3, !pedestrian);
        post.AssignInitialChilds();
        return Save<TrafficLightObject>(root, components_ + name);
    }

    void WriteLights() {
        SceneObject& root = stage_.Create("TrafficLightHandler");
        root.Add<TrafficLightHandler>();
        handler_ = Save<TrafficLightHandler>(root, components_ + "TrafficLightHandler");
        oneWay_ = WritePost("TrafficLightOneWay", {{0, 0}}, /*pedestrian=*/false);
        twoWay_ = WritePost("TrafficLightTwoWay", {{0, 0}, {180, 0}}, /*pedestrian=*/false);
        fourWay_ = WritePost("TrafficLightFourWay", {{0, 0}, {180, 0}, {90, 1}, {270, 1}}, /*pedestrian=*/false);
        pedestrianLight_ = WritePost("PedestrianLight", {{0, 0}}, /*pedestrian=*/true);

        SceneObject& arrow = stage_.Create("ArrowLight");
        AddFrame(arrow.Add<TrafficLightObject>(), 0, 0, 3, /*yellow=*/false, "ArrowLamp");
        arrow.Get<TrafficLightObject>()->AssignInitialChilds();
        arrowLight_ = Save<TrafficLightObject>(arrow, components_ + "ArrowLight");
    }

    void WriteSettings() {
        lightStates_ = Assets::Create<SharedLightStateContainer>("CrossroadLightStates");
        lightStates_->stateArray = {
            {{{LightState::Green, 20}, {LightState::Yellow, 3}, {LightState::Red, 23}}},
            {{{LightState::Red, 23}, {LightState::Green, 20}, {LightState::Yellow, 3}}},
        };
        Save(*lightStates_, configs_ + "CrossroadLightStates");

        segmentConfig_ = Assets::Create<TrafficSegmentConfig>("TrafficSegmentConfig");
        segmentConfig_->trafficLightHandlerPrefab = handler_;
        Save(*segmentConfig_, configs_ + "TrafficSegmentConfig");

        creatorConfig_ = Assets::Create<RoadSegmentCreatorConfig>("RoadSegmentCreatorConfig");
        RoadSegmentCreatorConfig& config = *creatorConfig_;
        config.pathPrefab = path_;
        config.pedestrianNodePrefab = pedestrianNode_;
        config.trafficNodePrefab = trafficNode_;
        config.lightPrefabsData = {
            {LightPrefabType::OneWay, oneWay_}, {LightPrefabType::TwoWay, twoWay_}, {LightPrefabType::FourWay, fourWay_}};
        config.pedestrianLightPrefab = pedestrianLight_;
        config.arrowLightPrefab = arrowLight_;
        config.laneWidth = 4;
        // Cars wait in front of the crosswalk.
        config.crossWalkOffset = {2.6f, 0, -3};
        // Half the side of the square in which walkers choose their aim. All of it lies on the pavement, a metre from the kerb.
        config.pedestrianRouteWidth = 0.6f;
        // Without them, turns begin and end along their lanes.
        config.pathCorner1Offset = config.pathCorner2Offset = Zero;
        Save(config, configs_ + "RoadSegmentCreatorConfig");

        Save(Assets::Create<PedestrianNodeCreatorConfig>({}), configs_ + "PedestrianNodeCreatorConfig");
        Save(Assets::Create<PedestrianNodeHotkeyConfig>({}), configs_ + "PedestrianNodeHotkeyConfig");
    }

    void WriteRoadSegment() {
        SceneObject& root = stage_.Create("RoadSegment");
        root.Add<RoadSegment>();
        TrafficLightCrossroad& crossroad = root.Add<TrafficLightCrossroad>();
        RoadSegmentCreator& creator = root.Add<RoadSegmentCreator>();
        creator.trafficLightCrossroad = crossroad;
        creator.roadSegmentCreatorConfig = creatorConfig_;
        creator.InstallSettings(*creatorConfig_);
        creator.trafficNodeParent = Child(root, "TrafficNodes");
        creator.crosswalks.cornerNodes = Child(root, "CornerNodes");
        creator.lights.trafficLights = Child(root, "TrafficLights");
        creator.lights.pedestrianLights = Child(root, "PedestrianLights");
        // Each road has its post, on the right of those who wait.
        creator.lights.lightObjectDatas.resize(4);
        for (LightObjectData& light : creator.lights.lightObjectDatas) {
            light.SelectedLightPrefabType = LightPrefabType::OneWay;
            light.LightLocation = LightLocation::Left;
        }
        creator.lights.commonLightObjectData.TrafficLightOffset = {-1, 0, 0};
        // Long vehicles swing over the kerb when they turn, and would knock a nearer post over.
        creator.lights.commonLightObjectData.PedestrianLightOffset = {1.5f, 0, -1};

        crossroad.sharedStateContainer = lightStates_;
        crossroad.trafficSegmentConfig = segmentConfig_;
        crossroad.trafficLightParent = creator.lights.trafficLights;
        crossroad.pedestrianLightParent = creator.lights.pedestrianLights;
        crossroad.trafficLightHandlerParent = Child(root, "LightHandlers");
        crossroad.SyncHandlers(*lightStates_);
        for (auto& [index, handler] : crossroad.trafficLightHandlerData) {
            if (!handler) continue;
            handler->trafficLightsParents = creator.lights.trafficLights;
            handler->pedestrianLightsParents = creator.lights.pedestrianLights;
        }
        segment_ = Save<RoadSegmentCreator>(root, ROAD_SEGMENT_PREFAB_PATH);

        RoadSegmentPlacerConfig& placer = Assets::Create<RoadSegmentPlacerConfig>("RoadSegmentPlacerConfig");
        placer.roadSegmentCreatorPrefab = segment_;
        Save(placer, configs_ + "RoadSegmentPlacerConfig");

        RSGeneratorConfig& splines = Assets::Create<RSGeneratorConfig>("RSGeneratorConfig");
        splines.RoadSegmentCreatorPrefab = segment_;
        Save(splines, configs_ + "RSGeneratorConfig");
    }

    // Where the arms differ, the wide road is the one along z.
    void WriteSegments(int lanes, int sideLanes) {
        if (!segment_) return;
        const bool alike = lanes == sideLanes;
        const std::string suffix = alike ? fmt::format("{}", lanes) : fmt::format("{}x{}", lanes, sideLanes);
        auto& container = Assets::Create<RoadGeneratorPrefabContainer>("RoadGenerator" + suffix);
        // The wider a road, the further away the others end.
        const auto distanceFrom = [](int lanes) { return 8.0f + 4.0f * static_cast<float>(lanes); };
        const auto write = [&](SegmentType type, const char* name, RoadSegmentType kind, auto&& setUp) {
            RoadSegmentCreator& creator = stage_.Copy(*segment_);
            creator.Owner().SetName(name + suffix);
            creator.Owner().Get<RoadSegment>()->shortTitleName = creator.Name();
            creator.laneCount = lanes;
            creator.subLaneCount = sideLanes;
            creator.crossroadWidth = distanceFrom(sideLanes);
            creator.subTrafficNodeDistanceFromCenter = distanceFrom(lanes);
            creator.pedestrianCornerConnectionType = PedestrianCornerConnectionType::Straight;
            setUp(creator);
            creator.Create(kind);
            creator.trafficLightCrossroad->uniqueId = 0;  // every copy gets its own
            for (const auto& light : creator.lights.createdLights) light->connectedId = 0;
            const std::string path = ROADS_PATH + creator.Name();
            container.generatorPrefabDictionary[type].Prefab = Save<RoadSegmentCreator>(creator.Owner(), path);
        };
        const RoadSegmentType crossing = alike ? RoadSegmentType::DefaultCrossRoad : RoadSegmentType::MergeCrossRoad;
        write(SegmentType::Crossroad, "Crossroad", crossing, [](RoadSegmentCreator&) {});
        write(SegmentType::CrossRoadT, "CrossRoadT", crossing, [=](RoadSegmentCreator& creator) {
            creator.directionCount = 3;
            // Nothing lies ahead of the road that ends here: its middle lanes turn left.
            creator.customNodeTurnSettings = true;
            creator.customTurnDatas[1].LeftTurnCount = std::max(1, sideLanes - 1);
            // Otherwise nobody would ever leave the middle lane of the road that goes on.
            creator.customTurnDatas[0].LeftTurnCount = std::max(1, std::min(lanes, sideLanes) - 1);
        });
        if (alike) {
            write(SegmentType::TurnRoad, "TurnRoad", RoadSegmentType::TurnRoad, [](RoadSegmentCreator& creator) {
                creator.pedestrianCornerConnectionType = PedestrianCornerConnectionType::Corner;
                creator.crosswalks.customCrossWalksData.assign(4, false);
            });
            container.generatorPrefabDictionary[SegmentType::TurnRoad].AngleOffset = 180;
            write(SegmentType::StraightRoad, "StraightRoad", RoadSegmentType::StraightRoad, [](RoadSegmentCreator& creator) {
                creator.crosswalks.customCrossWalk = true;  // one is enough
                creator.crosswalks.customCrossWalksData[2] = false;
            });
        }
        Save(container, configs_ + "RoadGenerator" + suffix);
    }

    void WriteParkingStreet(int lanes) {
        if (!segment_) return;
        RoadSegmentCreator& creator = stage_.Copy(*segment_);
        creator.Owner().SetName(fmt::format("ParkingStreet{}", lanes));
        creator.Owner().Get<RoadSegment>()->shortTitleName = creator.Name();
        creator.laneCount = lanes;
        creator.crossroadWidth = ParkingStreetLength / 2;
        creator.crosswalks.customCrossWalksData.assign(4, false);
        creator.Create(RoadSegmentType::StraightRoad);

        ParkingLineBuilder& parking = creator.Parking();
        ParkingLineSettings& line = parking.tempParkingLineSettings;
        line.placeCount = 6;
        line.parkingPlaceSpacingOffset = RoomBeside(ParkingStyle::Parallel);
        line.parkingTrafficNodeWeight = 0.1f;  // most drive past
        const float length = static_cast<float>(line.placeCount - 1) * (line.placeSize.z + line.parkingPlaceSpacingOffset);
        for (const int end : {0, 1}) {
            const TrafficNode& node = *creator.TryToGetNode(end);
            parking.DraftBeside(*node.lanes.back().paths[0], node.Owner().Forward() * (length / 2), ParkingStyle::Parallel);
            parking.CreateParkingLine(/*bakes=*/false);
        }
        creator.trafficLightCrossroad->uniqueId = 0;  // every copy gets its own
        Save<RoadSegmentCreator>(creator.Owner(), ROADS_PATH + creator.Name());
    }

    const std::string components_ = CITY_EDITOR_COMPONENTS_PATH;
    const std::string configs_ = CITY_EDITOR_CONFIGS_PATH;
    Stage& stage_;
    bool good_ = true;
    Ref<Path> path_;
    Ref<PedestrianNode> pedestrianNode_;
    Ref<TrafficNode> trafficNode_;
    Ref<TrafficLightHandler> handler_;
    Ref<TrafficLightObject> oneWay_, twoWay_, fourWay_, pedestrianLight_, arrowLight_;
    Ref<SharedLightStateContainer> lightStates_;
    Ref<TrafficSegmentConfig> segmentConfig_;
    Ref<RoadSegmentCreatorConfig> creatorConfig_;
    Ref<RoadSegmentCreator> segment_;
};

int RoadContentCommand(std::span<const std::string> arguments) {
    Options(arguments).ExpectNoMore();
    Stage stage(StageMode::Editing);
    return CreateRoadContent(stage) ? 0 : 1;
}
COMMAND("road-content", "", "Writes the templates that roads are built from into content/", RoadContentCommand);

}  // namespace

bool CreateRoadContent(Stage& stage) {
    const GeneratedBy generated("road-content");
    return ContentWriter(stage).Write();
}

}  // namespace city
