// What the city can explain about itself, for the people who build it.
#include "city/core/CullComponents.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/Components.h"
#include "engine/base/Peer.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/render/DebugLayers.h"

namespace city {

namespace {

constexpr float Lift = 0.3f;  // above the road
constexpr float Near = 250;   // metres; what is farther away would only be a tangle

// The reach grows with the camera's height, which is part of the distance: a fixed 250 m would
// show nothing from higher up. It stays at 250 m up to about 83 m; from 200 m it is 600 m, which
// covers some 566 m around on level ground.
bool IsNear(const Camera& camera, const Vec3& point) {
    const float reach = std::max(Near, camera.Position.y * 3);
    return DistanceSquared(camera.Position, point) < reach * reach;
}

// Draws each path near the camera as a line with one arrow, and a disc where it crosses another. A
// world without a graph draws nothing.
void DrawPaths(LayerCanvas& canvas, World& world, const Camera& camera) {
    const PathGraph* graph = world.Entities().TrySingle<PathGraph>();
    if (!graph) return;
    std::vector<Vec3> line;
    for (int index = 0; index < graph->Count(); ++index) {
        const PathData& path = graph->GetPathData(index);
        const std::span<const RouteNodeData> nodes = graph->GetRouteNodes(path);
        // Only the first node is tested, so a long path comes and goes as a whole with its start.
        // The arrow below needs two nodes, as it reads the one before the middle.
        if (nodes.size() < 2 || !IsNear(camera, nodes[0].Position)) continue;
        line.clear();
        for (const RouteNodeData& node : nodes) line.push_back(node.Position + Up * Lift);
        const Color color = path.HasOption(PathOptions::EnterOfCrossroad) ? Rgb(0xFFB074) : Rgb(0x7CC4FF);
        canvas.Shapes.Line(line, color, 0.1f);
        const size_t middle = nodes.size() / 2;
        // The arrow ends 60% along the segment before the middle node: with five nodes, that is
        // the one from node 1 to node 2.
        canvas.Shapes.Arrow(line[middle - 1], Lerp(line[middle - 1], line[middle], 0.6f), color, 0.1f);
        for (const IntersectPathInfo& crossing : graph->GetIntersectedPaths(path)) {  // each of the two paths has it
            // Of paths 3 and 8, only 3 draws the disc.
            if (index < crossing.IntersectedPathIndex)
                canvas.Shapes.Disc(crossing.IntersectPosition + Up * Lift, 0.25f, Rgb(0xFF5A4D));
        }
    }
}
DEBUG_LAYER("paths", "The lines that cars follow, with their direction, and where they cross", DrawPaths);

// There is no default case, so that a compiler can warn about a type that is added and not named
// here. Such a value gets an empty text.
std::string_view NameOf(ObstacleType type) {
    switch (type) {
        case ObstacleType::Undefined:
            return "obstacle";
        case ObstacleType::DefaultPath:
            return "ahead";
        case ObstacleType::NeighborPath:
            return "beside";
        case ObstacleType::JamCase_1:
            return "no room";
        case ObstacleType::FewChangeLaneCars:
        case ObstacleType::ChangingLane:
            return "changes lane";
        case ObstacleType::Intersect_1_TargetCarCloseToIntersectPoint:
        case ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint:
            return "is crossing";
        case ObstacleType::Intersect_3_OtherHasPriority:
            return "has priority";
        case ObstacleType::Intersect_4_SamePriority:
            return "came first";
    }
    return "";
}

// One line leads from the roof to the next way point and on to the destination. The chain of
// conditions gives a car at most one text: what blocks it goes before a red light, and that before
// other waiting.
void DrawTargets(LayerCanvas& canvas, World& world, const Camera& camera) {
    EntityManager& entities = world.Entities();
    Query<const LocalToWorld, const TrafficPathComponent, const TrafficDestinationComponent, const TrafficObstacleComponent,
          const TrafficStateComponent>
        cars(entities);
    cars.Each([&](const LocalToWorld& at, const TrafficPathComponent& path, const TrafficDestinationComponent& destination,
                  const TrafficObstacleComponent& obstacle, const TrafficStateComponent& state) {
        if (!IsNear(camera, at.Position)) return;
        const Vec3 roof = at.Position + Up * 1.7f;
        canvas.Shapes.Line(roof, path.DestinationWayPoint + Up * Lift, Rgb(0x3DD68C), 0.08f);
        canvas.Shapes.Line(path.DestinationWayPoint + Up * Lift, destination.Destination + Up * Lift, Rgb(0x3DD68C, 0.4f));
        // Null when the obstacle is no entity with a place. The lack of room is then still named
        // by the next branch, only without an arrow.
        if (const LocalToWorld* other = entities.TryGet<LocalToWorld>(obstacle.ObstacleEntity)) {
            canvas.Shapes.Arrow(roof, other->Position + Up * 1.7f, Rgb(0xFF5A4D), 0.1f);
            canvas.Shapes.Text(roof + Up * 0.8f, NameOf(obstacle.ObstacleType), Rgb(0xFFB0A8));
        } else if (obstacle.ObstacleType == ObstacleType::JamCase_1) {
            canvas.Shapes.Text(roof + Up * 0.8f, NameOf(obstacle.ObstacleType), Rgb(0xFFB0A8));
        } else if (state.TrafficState == TrafficState::IsWaitingForGreenLight) {
            canvas.Shapes.Text(roof + Up * 0.8f, "red light", Rgb(0xFFD080));
        } else if (state.IsIdle()) {
            canvas.Shapes.Text(roof + Up * 0.8f, fmt::format("waits ({})", static_cast<int>(state.TrafficIdleState)),
                               Rgb(0xFFD080));
        }
    });
}
DEBUG_LAYER("targets", "Where each car goes, and what it stops for", DrawTargets);

void DrawCullStates(LayerCanvas& canvas, World& world, const Camera& camera) {
    Query<const LocalToWorld, On<CullStateComponent>, const CullStateComponent> things(world.Entities());
    things.Each([&](const LocalToWorld& at, const CullStateComponent& state) {
        if (!IsNear(camera, at.Position)) return;
        constexpr Color Colors[] = {Rgb(0x8A8F98), Rgb(0xD36BFF), Rgb(0xFFB02E), Rgb(0x3DD6C0), Rgb(0x3A8BFF)};
        // The states start at -1, so one is added: -1 takes the first color and 3 the last. A new
        // state needs its color in the same order, or the index leaves the array. The legend below
        // names the colors in words and has to change with them.
        canvas.Shapes.Disc(at.Position + Up * 2.0f, 0, Colors[static_cast<int>(state.State) + 1]);
    });
    canvas.Lines.emplace_back("Cull states: yellow in view, green soon in view, blue close, grey culled, violet not known yet");
}
DEBUG_LAYER("cull", "How near everything counts as", DrawCullStates);

// What takes a noticeable part of a frame, averaged over half a second, so that people can read it.
void DrawTimes(LayerCanvas& canvas, World& world, const Camera&) {
    // Limits the lines that are shown; the pass that measures adds none and so reads the whole
    // text.
    constexpr size_t Most = 32;
    constexpr float Least = 0.01f;  // of the longest
    struct Shown {
        std::vector<std::string> Lines;
        double Until = 0;
    };
    // Kept from call to call, so that the same lines are shown until the next refresh.
    static PerPeer<Shown> shown;
    auto& [lines, until] = *shown;
    const double now = world.Time().UnscaledElapsed;
    // The second condition catches a clock that went back, as when another world starts at 0. With
    // until at 100.5, the old lines would otherwise stay for 100 seconds. After a normal refresh,
    // now is only half a second before until, so it does not apply.
    if (now >= until || now < until - 1) {
        until = now + 0.5;
        lines.clear();
        const std::string times = world.Times();
        float longest = 0;
        // Reads the text twice, because the limit depends on the longest time: the first pass
        // finds it, the second keeps lines of at least 1% of it. If the longest takes 2000, those
        // below 20 are left out.
        for (const bool measures : {true, false}) {
            for (size_t at = 0; at < times.size() && lines.size() < Most;) {
                // A last line without a line break gives npos, which is cut to the text's length,
                // so that the step past it ends the loop.
                const size_t end = std::min(times.find('\n', at), times.size());
                // Reads the number at the start of the line and stops at the text behind it; a
                // line that starts with other text counts as 0.
                const float time = std::strtof(&times[at], nullptr);
                if (measures) longest = std::max(longest, time);
                else if (time >= longest * Least) lines.push_back(times.substr(at, end - at));
                at = end + 1;
            }
        }
    }
    canvas.Lines.emplace_back("Microseconds a frame:");
    canvas.Lines.insert(canvas.Lines.end(), lines.begin(), lines.end());
}
DEBUG_LAYER("times", "What the systems cost", DrawTimes);

}  // namespace

}  // namespace city
