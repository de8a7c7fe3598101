#pragma once

#include "engine/render/MeshList.h"

#include <memory>
#include <vector>

namespace engine {

class EntityManager;
class Stage;
struct LocalToWorld;

// What is looked at. Drawing only reads it, so a run is the same whether or not it is drawn.
struct DrawnScene {
    const Stage& Objects;
    EntityManager* Entities = nullptr;  // null while there is no world
    double WorldTime = 0;               // seconds, on the clock of the entities

    static DrawnScene Of(const Stage& stage);  // with the default world
};

// What a room adds to every picture. Say it in a .cpp file: SCENE_DRAWER(CarLooks);
// One is made for each viewer and world when that is first drawn. It is asked once for each camera.
class SceneDrawer {
public:
    virtual ~SceneDrawer() = default;
    virtual void AddTo(MeshList& list, const DrawnScene& scene) = 0;
    // Before that: houses that stand on the ground, so that nothing is drawn behind them.
    virtual void AddHousesTo(MeshList&, const DrawnScene&) {}

    // The engine draws all entities. After AddTo, a drawer may touch up those that have a component: on any thread.
    virtual const ComponentType* DressesEntitiesWith() const { return nullptr; }
    virtual void Dress(const EntityManager&, Entity, LocalToWorld&, InstanceDraft&) {}

    struct Entry {
        explicit Entry(std::unique_ptr<SceneDrawer> (*make)());
    };
};

#define SCENE_DRAWER(Type)                                  \
    static const ::engine::SceneDrawer::Entry drawer##Type( \
        []() -> std::unique_ptr<::engine::SceneDrawer> { return std::make_unique<Type>(); })

// Fills draw lists with the objects of a scene, its entities and effects, and with what the rooms add.
class SceneView {
public:
    void Fill(MeshList& list, const Viewpoint& viewpoint, const DrawnScene& scene);

private:
    std::vector<std::unique_ptr<SceneDrawer>> drawers_;
    std::pair<uint32_t, uint32_t> madeFor_{0, 0};  // the numbers of the stage and of the default world
};

// Draws a mesh in this frame only. Main thread only.
struct MeshForAFrame {
    MeshId Mesh = MeshId::None;
    MaterialId Material = MaterialId::None;
    Placement Place;
    int Layer = 0;
};
void DrawThisFrame(const MeshForAFrame& mesh);

}  // namespace engine
