#pragma once

#include "city/core/HybridEntityRuntimeAuthoring.h"
#include "city/vehicles/HullAdapters.h"

// What ties the player's scene objects to their entities.
namespace city {

class ArcadeVehicleController;

// Hands the input of a player's car to the controller on its hull.
class PlayerHybridInputControl : public Component, public IVehicleInput {
public:
    void SwitchEnabledState(bool isEnabled) override;  // off, it parks the car
    void OnCreate() override;
    void OnFrame() override;

private:
    Ref<IHybridEntityRef> vehicleEntityRef_;
    Ref<ArcadeVehicleController> car_;  // none: another controller drives
};

// For the entity of a car that the player drives.
class PlayerCarHybridComponent : public HybridComponentBase, public IRuntimeEntityComponentSetProvider {
public:
    ComponentSet GetComponentSet() const override;
};

// For that of the player's character.
class PlayerNpcHybridComponent : public HybridComponentBase,
                                 public IRuntimeEntityComponentSetProvider,
                                 public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// Lets the crosshair catch a scene object's entity.
class PlayerTargetHybridComponent : public HybridComponentBase,
                                    public IRuntimeEntityComponentSetProvider,
                                    public IRuntimeInitEntity {
public:
    float ScaleRadius = 1;  // of the crosshair meanwhile

    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// A note of how wide and high the character is. Nothing reads it yet.
class AgentColliderHybridComponent : public HybridComponentBase {
public:
    float radius = 0.5f;
    float height = 2;
};

}  // namespace city
