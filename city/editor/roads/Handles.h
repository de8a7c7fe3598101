#pragma once

#include "city/editor/roads/RoadTools.h"
#include "city/editor/view/EditCamera.h"
#include "engine/render/DrawList.h"

// What the editing view draws over the roads, and what a click there means.
namespace city {

struct Handle {
    Object* Target;
    Vec3 Position;
    Color Tint;
    float Radius = 0;  // pixels of a screen that is 720 high
};

// The dot at this pixel; or else the path, or the object with a mesh, or the river; with the point that was hit.
std::optional<Handle> FindHandle(RoadTools& tools, Object* picked, const EditCamera& camera, Vec2 pixel);
// The lane or way at this pixel, whatever dot lies on it.
std::optional<Handle> FindPath(RoadTools& tools, Object* picked, const EditCamera& camera, Vec2 pixel);
TrafficNode* NearestTrafficNode(const Stage& stage, const PointerRay& pointer);

void DrawRoadHandles(DrawList& list, RoadTools& tools, Object* picked, const EditCamera& camera);
void DrawGrid(DrawList& list, const EditCamera& camera);

}  // namespace city
