// Writes the tiles of the game from the road segments that cities are built from.
#include "city/core/WorldInteractView.h"
#include "city/demos/tiles/RoadSurface.h"
#include "city/demos/tiles/RuntimeRoadChunkTile.h"
#include "city/demos/tiles/RuntimeSegment.h"
#include "city/demos/tiles/TileFactory.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficLightFrame.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Commands.h"
#include "engine/base/Random.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/GeneratedBy.h"

namespace city::tiles {

namespace {

constexpr float TileSide = 24;  // metres: a road segment with one lane
const std::string Folder = "Tiles/";

// What the tiles of a page have in common.
struct Style {
    std::string Name;
    StreetColors Colors;
    std::string Tree;  // a mesh
};

struct Thing {
    std::string Mesh;
    Vec3 Position;
    float Turn = 0;  // degrees
    float Scale = 1;
};

// The side of its segment at which a node stands.
ConnectDirection SideOf(const TrafficNode& node) {
    // The node's own rotation decides, not its position: Top is shifted by the number of quarter
    // turns, so an unturned node gives Top.
    return FlagUtils::ShiftFlags(ConnectDirection::Top, FlagUtils::QuarterTurnsOf(node.Owner().Rotation()));
}

// In on the right, round an island, and out on the left.
std::vector<Vec3> LineOfTurningCircle(const Vec3& in, const Vec3& out) {
    // Angles run from -50 to 230 degrees in steps of 14, which gives 21 points on the ring. The
    // first lies at about (3.2, 0, -3.2) and the last mirrors it at (-3.2, 0, -3.2), with the far
    // side of the island between them.
    constexpr float Radius = 5, First = -50, Last = 230, Step = 14;
    constexpr Vec3 Middle{0, 0, 0.6f};
    const Vec3 ahead = Forward * 5.0f;
    std::vector<Vec3> line{in, in + ahead};
    for (float angle = First; angle <= Last; angle += Step) {
        const float radians = angle * DegreesToRadians;
        line.push_back(Middle + Vec3(std::cos(radians), 0, std::sin(radians)) * Radius);
    }
    // The same offset serves both ends, but here the far point comes first, so that the line runs
    // back against Forward and ends exactly at out.
    line.insert(line.end(), {out + ahead, out});
    return line;
}

// Builds one road at a time on the stage, dresses it, saves it as a template and destroys the
// staged object. A failed save only clears good_, so the remaining tiles are still attempted and
// Write() reports the failure at the end.
class TileWriter {
public:
    explicit TileWriter(Stage& stage) : stage_(stage) {}

    bool Write() {
        // Comes before the pages and the village, because each tile and the village's gate are
        // given this one settings object.
        settings_ = Assets::Create<TileSettings>("Size");
        settings_->tileSize = TileSide;
        good_ &= Assets::Save(*settings_, Folder + "Size");
        WritePage({.Name = "Street", .Colors = {}, .Tree = "Birch"}, 0);
        WritePage(
            {.Name = "Lane",
             .Colors = {.Asphalt = Rgb(0x8A6A58), .Gutter = Rgb(0x6E5548), .Kerb = Rgb(0xD8CDB8), .Pavement = Rgb(0xC7B596)},
             .Tree = "Linden"},
            1);
        WriteVillage();
        return good_;
    }

private:
    RoadSegmentCreator& CopySegment(const std::string& path) {
        // Works on a copy on the stage, so that building and stripping the segment leaves the
        // loaded template alone.
        return stage_.Copy(*Ref(Assets::LoadTemplate(path)->Get<RoadSegmentCreator>()));
    }

    // With crosswalks at the nodes of these indexes.
    RoadSegmentCreator& MakeRoad(const char* segment, std::initializer_list<int> crosswalks) {
        RoadSegmentCreator& creator = CopySegment(CityEditorBookmarks::ROADS_PATH + std::string(segment));
        creator.crosswalks.customCrossWalk = true;
        // One flag for each node index, all off at first, so an empty list means no crosswalks and
        // {0} switches on the first alone. Indexes have to be 0 to 3, as the write below is not
        // range-checked. The flags are filled before Create() so that they are in place when the
        // segment is built.
        creator.crosswalks.customCrossWalksData.assign(4, false);
        for (const int index : crosswalks) creator.crosswalks.customCrossWalksData[static_cast<size_t>(index)] = true;
        creator.Create();
        return creator;
    }

    RoadSegmentCreator& MakeDeadEnd() {
        RoadSegmentCreator& creator = CopySegment(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH);
        creator.crosswalks.customCrossWalksData.assign(4, false);
        creator.Create(RoadSegmentType::CustomSegment);
        // Node 0 stays as the only way in and out; the rest of this method works on that node.
        creator.DestroyNode(*creator.TryToGetNode(1));
        TrafficNode& node = *creator.TryToGetNode(0);
        TrafficNode::ClearPaths(node.lanes);
        Path& path = stage_.Copy(*node.pathPrefab);
        path.Owner().SetName("PathBack");
        // The path starts and ends at the same node, which is what makes a car turn back here. It
        // enters at the right side point of lane 0 and leaves at the left one.
        path.sourceTrafficNode = path.connectedTrafficNode = node;
        path.connectedLaneIndex = 0;
        path.pathSpeedLimit = creator.turnRoadPathSpeedLimit;
        node.AddPath(path, 0, /*reparent=*/true, /*external=*/false);
        path.SetShape(LineOfTurningCircle(TrafficNodeExtension::GetRightSidePoint(node, 0),
                                          TrafficNodeExtension::GetLeftSidePoint(node, 0)));
        path.ResetSpeedLimit();
        return creator;
    }

    // Variants keep the order of the write calls below: for Straight, variant 0 is the plain road
    // and variant 1 the one with a crosswalk. Reordering the calls changes which one a variant
    // number means.
    void WritePage(const Style& style, int page) {
        auto& container = Assets::Create<TilePrefabDataContainer>(style.Name);
        const auto write = [&](PrefabType type, const char* name, RoadSegmentCreator& road, std::vector<Thing> things) {
            road.Owner().SetName(style.Name + name);
            // Worked out before WriteTile(), which destroys the road. For the page "Street" and
            // the name "Turn" it is "Tiles/Street/StreetTurn".
            const std::string path = Folder + style.Name + "/" + road.Name();
            container.prefabContainer[type].Variants.emplace_back(WriteTile(road, type, style, page, things, path));
        };
        const Thing lamp{"StreetLamp", {5.1f, 0, 2}, -90}, tree{style.Tree, {10, 0, -8}};
        write(PrefabType::Straight, "Straight", MakeRoad("StraightRoad1", {}),
              {lamp, tree, {style.Tree, {-10, 0, 5}, 70, 0.9f}});
        write(PrefabType::Straight, "Crosswalk", MakeRoad("StraightRoad1", {0}), {lamp});
        write(PrefabType::Turn, "Turn", MakeRoad("TurnRoad1", {}), {tree});
        write(PrefabType::Turn, "TurnCrosswalk", MakeRoad("TurnRoad1", {0}), {tree});
        write(PrefabType::TCross, "Junction", MakeRoad("CrossRoadT1", {0, 1, 2, 3}), {});
        write(PrefabType::Cross, "Crossing", MakeRoad("Crossroad1", {0, 1, 2, 3}), {});
        // The tree stands on the same point as Middle in LineOfTurningCircle(), so the way back
        // circles it at 5 metres. Move both together.
        write(PrefabType::DeadEnd, "End", MakeDeadEnd(), {{style.Tree, {0, 0, 0.6f}, 30, 0.8f}});
        // Saved last, since the container refers to the templates that the calls above have just
        // written.
        good_ &= Assets::Save(container, Folder + style.Name);
    }

    RuntimeRoadTile* WriteTile(RoadSegmentCreator& road, PrefabType type, const Style& style, int page,
                               std::span<const Thing> things, const std::string& path) {
        SceneObject& root = road.Owner();
        auto& tile = root.Add<RuntimeRoadTile>();
        tile.tileSettings = settings_;
        tile.PrefabType = type;
        tile.RecalculationType = RecalculationType::Self | RecalculationType::Other | RecalculationType::ByNeighbor;
        tile.Page = page;
        // Collects one side for each node: nodes turned by 0 and 180 degrees give Top and Bottom.
        // This has to precede FinishSegment(), which destroys the creator that road refers to.
        for (const Ref<TrafficNode>& node : road.createdTrafficNodes) tile.ConnectionFlags |= SideOf(*node);

        root.Add<MeshRenderer>();
        // Assigns only the colour part of the surface; its other fields, such as size, keep their
        // defaults.
        static_cast<StreetColors&>(root.Add<RoadSurface>()) = style.Colors;
        for (const Thing& thing : things) AddThing(root, thing);
        FinishSegment(root);
        tile.runtimeSegment = root.Add<RuntimeSegment>();
        // Baked before the save, so that the template already holds the result when it is loaded.
        tile.runtimeSegment->Bake();
        tile.runtimeRoadTileView = root.Add<RuntimeRoadTileView>();
        tile.runtimeRoadTileView->FindRenders();
        return Save<RuntimeRoadTile>(root, path);
    }

    void AddThing(SceneObject& parent, const Thing& thing) {
        SceneObject& object = stage_.Create(thing.Mesh, &parent);
        object.SetLocalPosition(thing.Position);
        object.SetLocalRotation(AngleAxis(thing.Turn, Up));
        object.SetLocalScale(Vec3(thing.Scale));
        object.Add<MeshRenderer>().mesh = thing.Mesh;
    }

    // A tile is not built any further, and nothing switches its lights.
    static void FinishSegment(SceneObject& root) {
        for (TrafficLightFrame* frame : root.GetAllInChildren<TrafficLightFrame>())
            frame->UpdateState(LightState::Uninitialized);
        // References to a creator below this root are dead from here on; the scene objects
        // themselves remain.
        for (RoadSegmentCreator* creator : root.GetAllInChildren<RoadSegmentCreator>()) DestroyNow(creator);
    }

    // A ring of streets that is built already.
    void WriteVillage() {
        SharedRandom() = RandomGenerator(1);  // its ids don't depend on how many pages there are
        SceneObject& root = stage_.Create("Village");
        SceneObject& ground = stage_.Create("Ground", &root);
        ground.Add<MeshRenderer>();
        // Three by three tiles, 72 metres a side, which holds the ring and the free cell in its
        // middle.
        ground.Add<RoadSurface>().size = Vec2(3 * TileSide);
        const auto place = [&](RoadSegmentCreator& road, int x, int z, float turn) {
            road.Owner().SetParent(&ground);
            road.Owner().SetPositionAndRotation(Vec3(x, 0, z) * TileSide, AngleAxis(turn, Up));
        };
        // Each pass turns the cell offsets (1, 1) and (0, 1) by another 90 degrees, placing a
        // corner and the straight road next to it. Four corners, three straights and the junction
        // below fill the eight cells of the ring.
        for (int corner = 0; corner < 4; ++corner) {
            const float turn = 90.0f * static_cast<float>(corner);
            const Vec3 diagonal = AngleAxis(turn, Up) * Vec3(1, 0, 1), straight = AngleAxis(turn, Up) * Vec3(0, 0, 1);
            // Rounding matters: the turned vector may come out as 0.99999, which a bare cast to
            // int would make 0, putting the road in the wrong cell.
            place(MakeRoad("TurnRoad1", {}), static_cast<int>(Round(diagonal.x)), static_cast<int>(Round(diagonal.z)), turn);
            // At 180 degrees the straight road would land on cell (0, -1), which is kept for the
            // junction that leads out of the village.
            if (corner == 2) continue;
            place(MakeRoad("StraightRoad1", {}), static_cast<int>(Round(straight.x)), static_cast<int>(Round(straight.z)),
                  turn + 90);
        }
        place(MakeRoad("CrossRoadT1", {0, 1, 2, 3}), 0, -1, 270);
        for (const Thing& thing : {Thing{"SmallHouse", {-6, 0, 4}, 0}, Thing{"SmallHouse", {7, 0, -3}, 90},
                                   Thing{"Linden", {-6, 0, -8}}, Thing{"Birch", {9, 0, 9}}, Thing{"Fir", {0, 0, -11}}})
            AddThing(ground, thing);
        FinishSegment(root);

        auto& chunk = root.Add<RuntimeRoadChunkTile>();
        // A single segment on the root is baked for the whole village, and the gate shares it
        // instead of having its own.
        chunk.runtimeSegment = root.Add<RuntimeSegment>();
        chunk.runtimeSegment->Bake();
        chunk.meshParent = ground;
        SceneObject& gate = stage_.Create("Gate", &ground);
        // The same cell as the junction at (0, -1), so the gate's only connection, Bottom, belongs
        // to the road that leads out.
        gate.SetPosition({0, 0, -TileSide});
        chunk.gate = gate.Add<RuntimeRoadTile>();
        chunk.gate->tileSettings = settings_;
        chunk.gate->runtimeSegment = chunk.runtimeSegment;
        chunk.gate->ConnectionFlags = ConnectDirection::Bottom;
        // Hides the roads, houses and gate in the saved template. The button is a child of the
        // root instead of the ground, so it is not hidden with them.
        ground.SetActive(false);
        chunk.worldButton = stage_.Copy(*Assets::LoadTemplate("City/WorldButton"), &root).Get<WorldInteractView>();
        Save<RuntimeRoadChunkTile>(root, Folder + "Village");
    }

    // The staged root is destroyed even when saving failed, so callers must not touch it
    // afterwards. The result belongs to the template loaded back from the path, and is null when
    // that cannot be loaded.
    template <typename T>
    T* Save(SceneObject& root, const std::string& path) {
        good_ &= Assets::SaveTemplate(root, path);
        DestroyNow(&root);
        SceneObject* saved = Assets::LoadTemplate(path);
        return saved ? saved->Get<T>() : nullptr;
    }

    Stage& stage_;
    bool good_ = true;
    Ref<TileSettings> settings_;
};

int TilesCommand(std::span<const std::string> arguments) {
    Options(arguments).ExpectNoMore();
    Stage stage(StageMode::Editing);
    // Needs a name: a temporary would end with this statement, before Write() has written
    // anything.
    const GeneratedBy generated("generate-tiles");
    return TileWriter(stage).Write() ? 0 : 1;
}
COMMAND("generate-tiles", "", "Writes the road tiles of the tile game into content/", TilesCommand);

}  // namespace

}  // namespace city::tiles
