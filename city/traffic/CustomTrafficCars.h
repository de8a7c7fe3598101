#pragma once

#include "city/core/RuntimeEntityAuthoring.h"

// Cars in traffic that somebody else finds the way for: a line, a player, a script.
namespace city {

// On any component of a car's template.
struct ICustomTrafficCar {
    virtual bool CustomHandling() const = 0;  // true: it chooses no way of its own, and the spawner leaves it alone

protected:
    ~ICustomTrafficCar() = default;
};

// For a scene object that drives itself and gets its entity while the game runs: traffic can tell it to stand.
class TrafficCarRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

}  // namespace city
