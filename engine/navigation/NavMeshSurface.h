#pragma once

#include "engine/navigation/NavMesh.h"
#include "engine/scene/Component.h"
#include "engine/scene/Layers.h"

namespace engine {

// A navigation mesh over the colliders at and below its object, as they are when it is built. Triggers are left out, and so is
// what moves: colliders of bodies, agents and obstacles. The mesh is in use while the component is on.
class NavMeshSurface : public Component, public NavMeshSettings {
public:
    uint32_t layers = Layers::All;
    float planeMargin = 20;  // metres that endless ground is covered beyond all other colliders
    bool buildOnStart = true;
    int tilesPerFrame = 4;  // at the start, and after holes have changed

    void Build();               // within the call
    virtual void BeginBuild();  // over the next frames
    bool IsBuilt() const { return isBuilt_; }

    void OnEnable() override;
    void OnDisable() override;
    void OnStart() override;
    void OnLateFrame() override;
    void OnDestroy() override { mesh_.reset(); }

protected:
    // For a surface with another source: these replace the mesh, and say where it is wanted from now on.
    void SetSource(NavSource source);
    void Cover(const SolidBounds& bounds);
    bool HasSource() const { return mesh_ != nullptr; }

private:
    std::unique_ptr<NavMesh> mesh_;
    bool isBuilt_ = false, wasRefused_ = false;
};

// Says what the colliders at and below its object are to a surface. The nearest one above a collider counts.
class NavMeshModifier : public Component {
public:
    NavArea area = NavArea::Walkable;
    bool ignore = false;
};

}  // namespace engine
