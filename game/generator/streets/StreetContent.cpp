// Writes the templates of the generated city's streets, and of the cars that drive there.
#include "city/road/PedestrianNode.h"
#include "engine/audio/AudioEvent.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Commands.h"
#include "engine/navigation/NavObstacle.h"
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/GeneratedBy.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "game/generator/StreetMeasures.h"
#include "game/generator/StreetPost.h"
#include "game/generator/TrafficLightSystem.h"
#include "game/generator/streets/JunctionLights.h"
#include "game/generator/streets/NodeMark.h"
#include "game/generator/streets/RoadPiece.h"
#include "game/generator/streets/traffic/WaypointLight.h"
#include "game/generator/streets/traffic/WaypointRoute.h"

#include <fmt/core.h>

namespace game {

namespace {

using city::PedestrianNode;
using enum Side;

// Routes are drawn for a car from the south, which keeps right and so has its lane at positive x.
constexpr float LaneMiddle = StreetMeasures::HalfWidth / 2, PieceEnd = StreetMeasures::PieceReach;

// Of what is drawn for the road from the south, so that it belongs to another one.
int TurnsFromSouth(Side road) { return (static_cast<int>(road) + 2) & 3; }
// Each step is a quarter turn clockwise. For the west road one step takes (5, 0, -10) to (-10, 0,
// -5), which is again on the right of a car that comes in.
Vec3 ToRoad(Vec3 point, Side road) {
    for (int i = TurnsFromSouth(road); i > 0; --i) point = {point.z, point.y, -point.x};
    return point;
}

enum class Way : uint8_t { Left, Right, AlongRoad };  // the last one to the left, where the road itself bends

// From the south.
std::vector<Vec3> TurnOf(Way way) {
    // The quarter circle is cut into 12 steps of 7.5 degrees, which makes 13 points; with the one
    // at either edge of the piece a turn has 15.
    constexpr int Parts = 12;
    const float radius = way == Way::Left ? 12 : way == Way::Right ? 6.5f : 10.5f;
    const float side = way == Way::Right ? 1.0f : -1.0f;  // where the middle of the bend lies
    // Chosen so that the bend begins in the lane from the south and ends in the right-hand lane of
    // the road it joins. With LaneMiddle as L, a left turn has its middle at (L - 12, L - 12),
    // begins at (L, L - 12) and ends at (L - 12, L).
    const Vec3 middle{LaneMiddle + side * radius, 0, side > 0 ? -LaneMiddle - radius : LaneMiddle - radius};
    std::vector<Vec3> points{{LaneMiddle, 0, -PieceEnd}};
    for (int i = 0; i <= Parts; ++i) {
        const float angle = Pi / 2 * static_cast<float>(i) / Parts;
        points.push_back(middle + Vec3(-side * std::cos(angle), 0, std::sin(angle)) * radius);
    }
    points.push_back({side * PieceEnd, 0, -side * LaneMiddle});
    return points;
}

// Builds one template after another as objects on the stage, saves it and removes it again. The
// Write functions draw what belongs to a road as if it came from the south, and turn it to its
// side.
class StreetWriter {
public:
    explicit StreetWriter(Stage& stage) : stage_(stage) {}

    bool Write() {
        // The reach is half of the gap that two pieces leave between them, so the street fills it:
        // for 16 m its lanes run from z = -8 to 8.
        WriteStraight<ConnectedRoad>("ConnectedRoad", "ConnectedStreet", StreetMeasures::PointDistance / 2 - PieceEnd);
        WriteStraight<StraightRoad>("StraightRoad", "StraightStreet", PieceEnd);
        WriteTurn();
        // The roads are listed clockwise from the south, because AddNodes() keeps this order and
        // NodeMark::init() counts on it.
        WriteJunction<TCrossRoad_3_dir>("TCrossRoad", "StreetJunction3", {South, West, North});
        WriteJunction<XCrossRoad_4_dir>("CrossRoad", "StreetJunction4", {South, West, North, East});
        for (const char* car : {"Saloon", "Hatchback", "Estate", "Pickup", "Taxi", "Van", "Lorry"}) WriteCar(car);
        return good_;
    }

private:
    // Must come last for a piece, as `root` is gone afterwards. A failure is remembered in good_,
    // but the other templates are still written.
    void Save(SceneObject& root, const char* folder) {
        good_ &= Assets::SaveTemplate(root, fmt::format("Generated/{}/{}", folder, root.Name()));
        DestroyNow(&root);
    }

    SceneObject& Child(SceneObject& parent, const std::string& name, const Vec3& position, float yaw = 0) {
        SceneObject& child = stage_.Create(name, &parent);
        child.SetLocalPosition(position);
        child.SetLocalRotation(AngleAxis(yaw, Up));
        return child;
    }

    SceneObject& StartPiece(const char* name, const char* mesh) {
        SceneObject& root = stage_.Create(name);
        root.Add<MeshRenderer>().mesh = mesh;
        return root;
    }

    // The waypoints are given as from the south and turned here to the road `from`. Rounding to
    // hundredths rids them of the long fractions that sine and cosine leave.
    static Ref<WaypointRoute> AddRoute(SceneObject& root, Side from, std::vector<Vec3> waypoints) {
        WaypointRoute& route = root.Add<WaypointRoute>();
        for (const Vec3& point : waypoints) route.waypoints.push_back(glm::round(ToRoad(point, from) * 100.0f) / 100.0f);
        return route;
    }

    template <typename Piece>
    void WriteStraight(const char* name, const char* mesh, float reach) {
        SceneObject& root = StartPiece(name, mesh);
        Piece& piece = root.Add<Piece>();
        const std::vector<Vec3> way{{LaneMiddle, 0, -reach}, {LaneMiddle, 0, reach}};
        piece.S2N_dir = AddRoute(root, South, way);
        // The same way after a half turn: it runs from north to south at negative x, in the other
        // lane.
        piece.N2S_dir = AddRoute(root, North, way);
        // The street between pieces gets lamps and a crossing but no NodeMark; people pass it by
        // the connections between the marks of the pieces at its ends.
        if (std::is_same_v<Piece, ConnectedRoad>) {
            // The two lamps stand diagonally, at (4.7, 0, -4) and (-4.7, 0, 4), each turned
            // towards the road.
            for (const float side : {1.0f, -1.0f}) AddPost(root, "StreetLamp", {side * 4.7f, 0, side * -4}, side * -90);
            AddCrossing(root);
        } else {
            NodeMark& mark = root.Add<NodeMark>();
            AddNodes(mark, {South, North});
            // Over the crossing in the middle.
            PedestrianNode &east = AddNode(root, {Walk, 0, 0}), &west = AddNode(root, {-Walk, 0, 0});
            east.AddConnection(&west);
            // AddNodes() has put nodes 0 and 3 on the east pavement and 1 and 2 on the west one,
            // so each middle node joins the two ends of its own side.
            Join(east, mark, {0, 3});
            Join(west, mark, {1, 2});
        }
        Save(root, "Roads");
    }

    void WriteTurn() {
        SceneObject& root = StartPiece("TurnRoad", "StreetTurn");
        TurnRoad& piece = root.Add<TurnRoad>();
        piece.S2WLongTurn = AddRoute(root, South, TurnOf(Way::AlongRoad));
        piece.W2SShortTurn = AddRoute(root, West, TurnOf(Way::Right));
        NodeMark& mark = root.Add<NodeMark>();
        AddNodes(mark, {South, West});
        // Nodes 1 and 2 lie at the inner corner, near enough to be joined directly. Nodes 0 and 3
        // need one more node at the outer corner, or people would cut across the bend.
        mark.PedestrianNodes[1]->AddConnection(mark.PedestrianNodes[2].Get());
        Join(AddNode(root, {Walk, 0, Walk}), mark, {0, 3});  // around the outside
        Save(root, "Roads");
    }

    template <typename Piece>
    void WriteJunction(const char* name, const char* mesh, const std::vector<Side>& roads) {
        SceneObject& root = StartPiece(name, mesh);
        Piece& piece = root.Add<Piece>();
        const auto route = [&](Side from, Way way, RoadPiece::Route& field) { field = AddRoute(root, from, TurnOf(way)); };
        route(South, Way::Left, piece.S2WLongTurn);
        route(West, Way::Right, piece.W2SShortTurn);
        route(West, Way::Left, piece.W2NLongTurn);
        route(North, Way::Right, piece.N2WShortTurn);
        // Only these four routes touch the east side, which a junction of three roads lacks.
        if (roads.size() == 4) {
            route(South, Way::Right, piece.S2EShortTurn);
            route(North, Way::Left, piece.N2ELongTurn);
            route(East, Way::Right, piece.E2NShortTurn);
            route(East, Way::Left, piece.E2SLongTurn);
        }
        root.Add<WaypointLights>();
        for (const Side road : roads) {
            // The field is the one that LightsFrom() returns for the same side, so cars from a
            // road get the light that stands at it.
            RoadPiece::Lights& lights = road == South   ? piece.S2NLights
                                        : road == West  ? piece.W2ELights
                                        : road == North ? piece.N2SLights
                                                        : piece.E2WLights;
            lights = {AddLights(root, road)};
        }

        NodeMark& mark = root.Add<NodeMark>();
        AddNodes(mark, roads);
        std::vector<Ref<PedestrianNode>>& nodes = mark.PedestrianNodes;  // once around the junction
        // Pairs such as 0 and 1 cross a road, and pairs such as 1 and 2 go round a corner. With
        // three roads the last link, from 5 to 0, follows the closed east side.
        for (size_t i = 0; i < nodes.size(); ++i) nodes[i]->AddConnection(nodes[(i + 1) % nodes.size()].Get());
        Save(root, "Roads");
    }

    // `mesh` serves as the name of the object, too. The position and yaw are relative to the
    // parent, so posts under a turned parent turn with it.
    SceneObject& AddPost(SceneObject& parent, const char* mesh, const Vec3& position, float yaw) {
        SceneObject& post = Child(parent, mesh, position, yaw);
        post.SetLayer(Layers::IndexOf("Post"));
        post.Add<MeshRenderer>().mesh = mesh;
        post.Add<SolidsCollider>().SetSolids({{.Center = {0, 1.5f, 0}, .Half = {0, 1.4f, 0}, .Radius = 0.1f}});
        post.Add<StreetPost>();
        return post;
    }

    WaypointLight& AddLampOf(SceneObject& post, const LightHead& head) {
        constexpr float Height = 0.6f, Before = 0.15f;  // the red one's, from the head
        // The lamp sits in front of its head, whichever way that looks. For the cars' head at 3 m
        // it is 3.6 m up and, with a yaw of 180, 0.15 m towards the south.
        const Vec3 place = Up * (head.Height + Height) + AngleAxis(head.Yaw, Up) * Forward * Before;
        SceneObject& object = Child(post, head.IsForWalkers ? "WalkersLamp" : "Lamp", place, head.Yaw);
        MeshRenderer& look = object.Add<MeshRenderer>();
        look.mesh = "Lamp", look.material = "RedLamp";
        WaypointLight& light = object.Add<WaypointLight>();
        light.isForWalkers = head.IsForWalkers;
        return light;
    }

    // In the middle of a street, with lights of its own. Cars stop for whoever is on it.
    void AddCrossing(SceneObject& root) {
        for (const float side : {1.0f, -1.0f}) {
            SceneObject& post =
                AddPost(root, "WalkersLight", {side * LightPostBeside, 0, side * CrossingPostBeyond}, side * -90);
            // These heads have a yaw of 0, so they look where the post does: across the street, to
            // those who wait on the other side.
            for (const LightHead& head : WalkersLightHeads) AddLampOf(post, head).Owner().Add<TrafficLightSystem>();
        }
    }

    // Those for cars. Walkers go over the road while the other one has green.
    Ref<WaypointLight> AddLights(SceneObject& root, Side road) {
        // Turning this parent brings both posts to their road, so their places below are those for
        // the south.
        SceneObject& posts = Child(root, "Lights", Zero, 90.0f * static_cast<float>(TurnsFromSouth(road)));
        // Roads that face each other share a phase: south and north have 0, west and east 1.
        const int phase = TurnsFromSouth(road) % 2;
        Ref<WaypointLight> forCars;
        const auto add = [&](SceneObject& post, std::span<const LightHead> heads) {
            for (const LightHead& head : heads) {
                WaypointLight& light = AddLampOf(post, head);
                // The walkers' heads here belong to the crossing over this same road, so they take
                // the other phase: at the south road cars have 0 and walkers 1.
                light.phase = head.IsForWalkers ? 1 - phase : phase;
                // Only the cars' light is returned, since the lists of a piece are there to
                // control the routes of cars. The walkers' lights work by their phase alone.
                if (!head.IsForWalkers) forCars = light;
            }
        };
        add(AddPost(posts, "CarsLight", {LightPostBeside, 0, LightPostBefore}, 0), CarsLightHeads);
        add(AddPost(posts, "WalkersLight", {-LightPostBeside, 0, LightPostBefore}, 90), WalkersLightHeads);
        return forCars;
    }

    static constexpr float Walk = 5.2f, Crossing = 8.3f;  // where people walk on a pavement, and cross a road

    PedestrianNode& AddNode(SceneObject& root, const Vec3& position) {
        return Child(root, "PedestrianNode", position).Add<PedestrianNode>();
    }
    // In the order that a NodeMark wants: clockwise, beginning to the right of the road from the south.
    void AddNodes(NodeMark& mark, const std::vector<Side>& roads) {
        // The south road gives (5.2, 0, -8.3) and (-5.2, 0, -8.3), the west road then (-8.3, 0,
        // -5.2) and (-8.3, 0, 5.2). So the nodes go once around the piece, two for each road.
        for (const Side road : roads) {
            for (const float side : {Walk, -Walk})
                mark.PedestrianNodes.emplace_back(AddNode(mark.Owner(), ToRoad({side, 0, -Crossing}, road)));
        }
    }
    // `others` are places in PedestrianNodes and thus depend on the order of the roads given to
    // AddNodes().
    static void Join(PedestrianNode& node, NodeMark& mark, std::initializer_list<size_t> others) {
        for (const size_t other : others) node.AddConnection(mark.PedestrianNodes[other].Get());
    }

    // `name` is that of the mesh as well as the template. The layer is the one that hedges let
    // pass and look for before they grow back.
    void WriteCar(const char* name) {
        SceneObject& root = stage_.Create(name);
        root.SetLayer(Layers::IndexOf("Car"));
        root.Add<MeshRenderer>().mesh = name;
        // The mesh has to be set by now, as the body and the obstacle both take their size from
        // its bounds.
        const MeshBounds& bounds = Ref(root.Get<MeshRenderer>())->Bounds();
        BoxCollider& body = root.Add<BoxCollider>();
        body.SetCenter(bounds.Center);
        body.SetSize(bounds.Size);
        NavMeshObstacle& obstacle = root.Add<NavMeshObstacle>();  // walkers get round it
        obstacle.Center = bounds.Center, obstacle.Size = bounds.Size;
        AudioSource& engine = root.Add<AudioSource>();
        engine.clip = Assets::Load<AudioEvent>("Sounds/CarLow");
        engine.loop = true;
        engine.volume = 0.6f;
        engine.nearDistance = 4, engine.farDistance = 70;
        Save(root, "Cars");
    }

    Stage& stage_;
    // Once false it stays so, and the command then ends with 1 instead of 0.
    bool good_ = true;
};

// Takes no arguments. `generated` and the stage live until all templates are written.
int StreetContentCommand(std::span<const std::string> arguments) {
    Options(arguments).ExpectNoMore();
    const GeneratedBy generated("street-content");
    Stage stage(StageMode::Editing);
    return StreetWriter(stage).Write() ? 0 : 1;
}
COMMAND("street-content", "", "Writes the streets and cars of the generated city into content/", StreetContentCommand);

}  // namespace

}  // namespace game
