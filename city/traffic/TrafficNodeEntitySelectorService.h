#pragma once

#include "city/core/EntitySceneSelectorServiceBase.h"

namespace city {

// Offers the lanes that are in view. Without a `prefab` of its own it uses the city's world button.
class TrafficNodeEntitySelectorService : public EntitySceneSelectorServiceBase {
public:
    struct NextNodeData {
        Entity NextNode;
        int NextPath = -1, PreviousPath = -1;  // both the path that leads there
    };
    static std::vector<NextNodeData> GetNextEntities(Entity node);  // the loaded ones that its paths lead to

    void OnCreate() override;

protected:
    std::vector<Entity> GetSceneEntities(EntityManager& entities) const override;
};

}  // namespace city
