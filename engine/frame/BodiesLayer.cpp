/*
 * Draws the colliders, contacts and joints around the camera as a debug layer, once for scene
 * objects and once for the entities of the world, with a line of counts for each.
 */
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/Wireframe.h"
#include "engine/render/DebugLayers.h"
#include "engine/scene/Stage.h"

#include <fmt/core.h>

namespace engine {

namespace {

// By Wireframe::Kind.
constexpr Color Colors[] = {Rgb(0x8FA3B8), Rgb(0xFFD24A), Rgb(0x4BE36B), Rgb(0x4AA8FF), Rgb(0xFF4A3D), Rgb(0xFF6BE6)};

void Draw(LayerCanvas& canvas, const Wireframe& frame, std::string_view kind) {
    // The kind is an index into Colors, so both must keep the same order and length.
    for (const Wireframe::Line& line : frame.Lines) canvas.Shapes.Line(line.From, line.To, Colors[static_cast<int>(line.What)]);
    canvas.Lines.push_back(fmt::format("{}: {} colliders near, {} awake, {} contact points, {} joints", kind, frame.Colliders,
                                       frame.Awake, frame.Contacts, frame.Joints));
}

void DrawBodies(LayerCanvas& canvas, World& world, const Camera& camera) {
    // Sees farther from higher up: 100 at height 0, 160 at 30, and 300 from 100 upwards.
    const float reach = 100 + 2 * std::clamp(camera.Position.y, 0.0f, 100.0f);
    Wireframe objects(camera.Position, reach), entities(camera.Position, reach);
    if (Stage::FindCurrent()) objects.AddSceneObjects();
    entities.AddEntities(PhysicsWorld::Of(world));
    Draw(canvas, objects, "objects");
    Draw(canvas, entities, "entities");
}
DEBUG_LAYER("bodies", "Colliders (grey: standing, green: awake, blue: asleep, yellow: triggers), contacts and joints",
            DrawBodies);

}  // namespace

}  // namespace engine
