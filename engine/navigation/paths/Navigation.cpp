/*
 * Plans paths on the meshes of the current peer. A plan starts from the nearest spot that the
 * registry finds within reach, and PlanFrom then searches that spot's mesh and turns the route
 * into corners. Plan returns the path, while PlanFor writes it to the components that
 * AddPlanComponents gives an entity.
 */
#include "engine/navigation/Navigation.h"

#include "engine/entities/EntityManager.h"
#include "engine/navigation/Components.h"
#include "engine/navigation/meshes/TiledMesh.h"

namespace engine::Navigation {

using namespace navigation;

static NavPath PlanFrom(const Registry::Place& start, const Vec3& to, const NavFilter& filter) {
    const Pathfinder& paths = start.Mesh->Paths();
    const Route route = paths.Find(start.At, to, DetourFilter(filter));
    if (route.Status == NavPathStatus::Invalid) return {};
    return {route.Status, paths.Corners(start.At.Position, route.End, route.Polygons)};
}

std::optional<Vec3> NearestPoint(const Vec3& point, float reach, const NavFilter& filter) {
    const auto place = Registry::Current()->Nearest(point, reach, filter);
    return place ? std::optional(place->At.Position) : std::nullopt;
}

NavPath Plan(const Vec3& from, const Vec3& to, const NavFilter& filter) {
    const auto start = Registry::Current()->Nearest(from, StartReach, filter);
    return start ? PlanFrom(*start, to, filter) : NavPath();
}

bool PlanFor(EntityManager& entities, Entity entity, const Vec3& from, const Vec3& to, const NavFilter& filter) {
    const auto start = Registry::Current()->Nearest(from, StartReach, filter);
    // Without a tile at both ends the plan fails, where a search could settle for a way to the
    // edge of what is built.
    const bool isCovered = start && start->Mesh->HasTileAt(from) && start->Mesh->HasTileAt(to);
    const NavPath path = isCovered ? PlanFrom(*start, to, filter) : NavPath();
    Elements<NavWaypointElement> waypoints = entities.Buffer<NavWaypointElement>(entity);
    waypoints.Clear();
    // Corners A, B, C are stored as C, B, A, so the next one to walk to is the last element.
    for (auto corner = path.Corners.rbegin(); corner != path.Corners.rend(); ++corner) waypoints.Add({.Position = *corner});
    // Set after a failure too: it tells that a plan was tried, and the other tag how it went.
    entities.Switch<NavPlannedTag>(entity, true);
    entities.Switch<NavPathFailedTag>(entity, path.Corners.empty());
    return !path.Corners.empty();
}

void AddPlanComponents(EntityManager& entities, Entity entity) {
    entities.Add(entity, ComponentSet::Of<NavWaypointElement, NavPlannedTag, NavPathFailedTag>());
    entities.Switch<NavPlannedTag>(entity, false);
    entities.Switch<NavPathFailedTag>(entity, false);
}

}  // namespace engine::Navigation
