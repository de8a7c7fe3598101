// What pedestrians can explain about themselves, for the people who build a city.
#include "city/graph/Components.h"
#include "city/pedestrians/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/render/DebugLayers.h"

namespace city {

namespace {

// Draws two things on the debug canvas around the camera: the walkway graph as discs and lines,
// and then, for those who walk it, a line to their destination and an arrow to a steering target.
// Both passes read the entities through queries, change nothing, and share one distance test. The
// macro at the end registers the drawing function as a layer.
constexpr Vec3 Lift{0, 0.2f, 0};  // above the pavement

bool IsNear(const Camera& camera, const Vec3& point) {
    // The reach grows with the camera's height: at a height of 20 it stays 100, at 50 it is 150.
    // Height counts in the distance too, so the factor has to stay above 1 for a high camera to
    // see the ground below it.
    const float reach = std::max(100.0f, camera.Position.y * 3);
    return DistanceSquared(camera.Position, point) < reach * reach;
}

void DrawWalkways(LayerCanvas& canvas, World& world, const Camera& camera) {
    EntityManager& entities = world.Entities();
    Query<const LocalToWorld, const NodeSettingsComponent, const NodeConnectionDataElement> nodes(entities);
    nodes.Each([&](const LocalToWorld& at, const NodeSettingsComponent& node, std::span<const NodeConnectionDataElement> ways) {
        if (!IsNear(camera, at.Position)) return;
        canvas.Shapes.Disc(at.Position + Lift, 0.2f,
                           node.NodeType == PedestrianNodeType::Default ? Rgb(0x7CC4FF) : Rgb(0xFFB02E));
        // Each end draws its half, so a one-way walkway shows as half a line.
        for (const NodeConnectionDataElement& way : ways) {
            // A neighbour without a transform gets no line. Nor does a node out of reach draw its
            // half, so at the rim even a two-way walkway can show as half.
            if (const auto* other = entities.TryGet<LocalToWorld>(way.ConnectedEntity))
                canvas.Shapes.Line(at.Position + Lift, Lerp(at.Position, other->Position, 0.5f) + Lift, Rgb(0x7CC4FF), 0.05f);
        }
    });

    Query<const LocalToWorld, const DestinationComponent, const NavAgentSteeringComponent, const StateComponent> people(
        entities);
    people.Each([&](const LocalToWorld& at, const DestinationComponent& destination, const NavAgentSteeringComponent& steering,
                    const StateComponent& state) {
        if (!IsNear(camera, at.Position)) return;
        const bool waits = state.MovementState == MovementState::Idle;
        canvas.Shapes.Line(at.Position + Up, destination.Value + Lift, waits ? Rgb(0xFFD080) : Rgb(0x3DD68C), 0.04f);
        if (steering.HasSteeringTarget())
            canvas.Shapes.Arrow(at.Position + Up, steering.SteeringTargetValue + Lift, Rgb(0xFF5A4D), 0.06f);
    });
}
DEBUG_LAYER("walkways", "Where people can walk, where each one goes, and who walks round a car", DrawWalkways);

}  // namespace

}  // namespace city
