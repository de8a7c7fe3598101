/*
 * Finds pedestrians and cars near a point by way of the world's spatial hash tables. SelectEntity
 * and the list versions share VisitNear, which reports candidates with their squared distance, and
 * then apply their own limit. The area searched depends on the cell size and not on the radius
 * asked for, so a large radius does not reach beyond the neighbouring cells.
 */
#include "city/vehicles/EntitySelectionService.h"

#include "city/core/HashMapHelper.h"
#include "city/pedestrians/Components.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(EntitySelectionService) {}

// Calls visit(entity, squared distance). A table that the world does not have is empty.
static void VisitNear(const Vec3& position, SelectionType type, const auto& visit) {
    constexpr float Cell = HashMapHelper::DEFAULT_CELL_RADIUS;
    World* world = World::FindDefault();
    if (!world) return;
    const auto* people = world->Entities().TrySingle<NpcHashMap>();
    if (HasAny(type, SelectionType::Pedestrian) && people && people->NpcMultiHashMap) {
        people->NpcMultiHashMap->Around(position - Cell, position + Cell, [&](const NpcHashEntityComponent& person) {
            visit(person.Entity, DistanceSquared(person.Position, position));
        });
    }

    const auto* cars = world->Entities().TrySingle<CarHashMap>();
    if (!HasAny(type, SelectionType::Traffic) || !cars) return;
    cars->Cars->Near(HashMapHelper::GetCellPosition(position, Cell), 1.5f * Cell, [&](const CarHashEntityComponent& car) {
        visit(car.Entity, DistanceSquared(car.Position, position));
        return false;
    });
}

Entity EntitySelectionService::SelectEntity(const Vec3& position, SelectionType type, float maxSelectionRadius) const {
    Entity nearest;
    // Zero means no limit. Multiplying by the absolute value keeps the sign: 5 gives 25, while -3
    // gives -9, which no squared distance can be below, so nothing is selected.
    float leastSQ = maxSelectionRadius == 0 ? INFINITY : maxSelectionRadius * std::abs(maxSelectionRadius);
    VisitNear(position, type, [&](Entity entity, float distanceSQ) {
        // The comparison is strict, so of two equally near entities the one visited first wins.
        if (distanceSQ < leastSQ) nearest = entity, leastSQ = distanceSQ;
    });
    return nearest;
}

std::vector<Entity> EntitySelectionService::SelectEntities(const Vec3& position, SelectionType type,
                                                           float selectionDistance) const {
    std::vector<Entity> found;
    SelectEntitiesNonAlloc(position, type, selectionDistance, found);
    return found;
}

void EntitySelectionService::SelectEntitiesNonAlloc(const Vec3& position, SelectionType type, float selectionDistance,
                                                    std::vector<Entity>& found) const {
    // Old contents are dropped even when nothing is found; a caller that passes the same vector
    // again can reuse its memory. Unlike in SelectEntity, a distance of 0 selects nothing here.
    found.clear();
    VisitNear(position, type, [&](Entity entity, float distanceSQ) {
        if (distanceSQ < selectionDistance * selectionDistance) found.push_back(entity);
    });
}

}  // namespace city
