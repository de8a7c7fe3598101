/*
 * Draws a debug layer with the solids and doors of the loaded city blocks. DrawSolids walks the
 * blocks, draws what is near the camera and adds a line of counts. Without a city layout in the
 * world it draws nothing.
 */
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/render/DebugLayers.h"

namespace city {

namespace {

constexpr Color BoxColor = Rgb(0xFF5FD2), CapsuleColor = Rgb(0x5FE6FF), DoorColor = Rgb(0xFFE14A);

void DrawLoop(DrawList& list, const Ring& ring, float height, const Color& color) {
    std::vector<Vec3> line;
    // One step past the last corner comes back to the first and closes the loop.
    for (size_t i = 0; i <= ring.size(); ++i) line.push_back(AtHeight(ring[i % ring.size()], height));
    list.Line(line, color);
}

void DrawSolid(DrawList& list, const Solid& solid) {
    // Holds for both shapes: a capsule's cap adds its radius to the half height, and a box has a
    // radius of zero.
    const float top = solid.Center.y + solid.Half.y + solid.Radius;
    if (solid.Radius > 0) {
        list.Line(Flat(solid.Center), Flat(solid.Center) + Up * top, CapsuleColor);
        list.Disc(Flat(solid.Center), solid.Radius, CapsuleColor);
        return;
    }
    const Ring corners = FootprintOf(solid).Corners();
    // Outlines start at height zero and not at the solid's own bottom, so parts below the ground
    // do not show.
    for (const float height : {0.0f, top}) DrawLoop(list, corners, height, BoxColor);
    for (const Vec2 corner : corners) list.Line(AtHeight(corner), AtHeight(corner, top), BoxColor);
}

void DrawDoor(DrawList& list, const Door& door) {
    // Half the door's width to each side: the frame is 1.4 m wide and 2.3 m high.
    const Vec3 side = Cross(Up, door.Outward) * 0.7f, lintel = Up * 2.3f;
    const Vec3 frame[] = {door.Position - side, door.Position - side + lintel, door.Position + side + lintel,
                          door.Position + side};
    list.Line(frame, DoorColor);
    list.Arrow(door.Position, door.Position + door.Outward * 2.0f, DoorColor, 0.2f);
}

void DrawSolids(LayerCanvas& canvas, World& world, const Camera& camera) {
    const auto* reference = world.Entities().TrySingle<CityLayoutReference>();
    if (!reference) return;
    // Grows with the camera's height: 70 m up to a height of 35 m, 100 m at 50 m.
    const float reach = std::max(70.0f, camera.Position.y * 2);  // what is farther away would only be a tangle
    // Measured on the ground, so that a high camera still sees the solids below it.
    const auto isNear = [&](const Vec3& point) { return Distance(Flat(point), Flat(camera.Position)) < reach; };
    size_t solids = 0, doors = 0;
    Query<const CityBlockComponent> loaded(world.Entities());
    loaded.Each([&](const CityBlockComponent& entity) {
        const BlockLayout& block = reference->Layout->Blocks[static_cast<size_t>(entity.Index)];
        // Counts whole blocks, so the numbers may be larger than what is drawn nearby.
        solids += block.HouseBoxes.size() + block.Things.size();
        doors += block.Houses.size();
        for (const Solid& solid : SolidsOf(block)) {
            if (isNear(solid.Center)) DrawSolid(canvas.Shapes, solid);
        }
        for (const House& house : block.Houses) {
            if (isNear(house.Door.Position)) DrawDoor(canvas.Shapes, house.Door);
        }
    });
    canvas.Lines.push_back(fmt::format("{} blocks loaded, with {} solids and {} doors", loaded.Count(), solids, doors));
}
DEBUG_LAYER("solids", "What houses, trees and lamps are to physics, and the doors", DrawSolids);

}  // namespace

}  // namespace city
