#pragma once

#include "city/core/InitializerBase.h"
#include "city/core/VFXFactory.h"
#include "engine/entities/Transforms.h"

namespace city {

class GeneralSettingDataSimulation;
class PedestrianNodeSeatSettings;
class TrafficLightObject;
struct PropsComponent;

// Makes its object a prop. The body comes from the object's PhysicsBodyAuthoring; it must be able to stand by itself.
class PropsAuthoring : public Component {
public:
    bool hasCustomPropReset = false;
    // Of a template in content/Props: it stands at the kerbs of every flat city, once in so many metres. 0: it does not.
    float kerbSpacing = 0;
    float kerbStart = 0;  // metres from where a kerb begins to the first one

    // Moves the object onto the first surface between 3 m above it and 2 m below it.
    void SnapToSurface();
};

// Beside a PropsAuthoring: the prop sprays water while it is damaged.
class HydrantAuthoring : public Component {
public:
    VFXType vfxType = VFXType::HydrantWater;
};

// Remembers which object a body was copied from. Only tools read it.
class MirrorPhysicsObject : public Component {
public:
    int sourceNodeHash = 0;
};

// By so much that it counts as damaged.
bool IsDisplaced(const PropsComponent& placed, const LocalTransform& at);

// Makes a light post a prop, with a body as tall as its frames. It keeps the components that it has already.
void MakeProp(TrafficLightObject& post);
// The same for the bench that the seats belong to, if it has a shape.
void MakeProp(const PedestrianNodeSeatSettings& seats);

// Creates the systems of props that the settings ask for.
class PropsInitializer : public InitializerBase {
public:
    void Construct(GeneralSettingDataSimulation& settings);
    void Initialize() override;

private:
    Ref<GeneralSettingDataSimulation> settings_;
};

}  // namespace city
