#pragma once

#include "city/utility/SingletonSceneComponent.h"
#include "engine/base/Flags.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

#include <vector>

namespace city {

enum class SelectionType : int32_t { Pedestrian = 1, Traffic = 2, Any = 3 };
FLAGS(SelectionType);

// Finds the people and cars near a point, as this frame has filed them in the default world. It looks into the cell of 10 m
// that holds the point, and the eight around it. Height counts in the distance.
class EntitySelectionService : public SingletonSceneComponent<EntitySelectionService> {
public:
    // The nearest, or none. A radius of 0 is no limit.
    Entity SelectEntity(const Vec3& position, SelectionType type, float maxSelectionRadius = 0) const;
    // People first.
    std::vector<Entity> SelectEntities(const Vec3& position, SelectionType type, float selectionDistance) const;
    void SelectEntitiesNonAlloc(const Vec3& position, SelectionType type, float selectionDistance,
                                std::vector<Entity>& found) const;
};

}  // namespace city
