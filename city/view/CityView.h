#pragma once

#include "city/view/Blocks.h"
#include "engine/base/Clock.h"
#include "engine/entities/Component.h"
#include "engine/render/MeshList.h"

namespace engine {
class EntityManager;
class Stage;
}  // namespace engine

namespace city {

// Cars move in fixed steps, which are not those of the screen. Here they have a place at any time, one step late.
class SmoothMotion {
public:
    struct Place {
        Vec3 Position{0, 0, 0};
        Quat Rotation = Identity;
    };
    void BeginFrame(double now, float step);  // every frame of the game
    Place At(Entity entity, const Place& latest);

private:
    struct Track {
        uint32_t Version = 0;
        uint32_t Frame = 0;  // that noted the latest place
        Place Last, Latest;
    };
    std::vector<Track> tracks_;  // by the entities' indexes
    FixedSteps steps_;
    double lastStep_ = 0;  // when everything was at its last place
    uint32_t frame_ = 0;   // counts those with steps
    float share_ = 1;      // of the way from the last place to the latest
};

// What a city looks like. Made from its roads, while these are scene objects, that is before the scene starts. Everything
// that moves or changes is read from the entities, and nothing is written to them.
class CityView {
public:
    explicit CityView(const engine::Stage& stage);
    ~CityView();
    CityView(const CityView&) = delete;

    void AddTo(MeshList& list, EntityManager& entities, double now, float step);

private:
    // Things that stand together, and from far away are one mesh.
    struct Group {
        MeshId Far;
        MeshBounds Bounds;
        std::vector<Thing> Things;
    };

    MeshId Keep(Mesh mesh);
    void Place(std::vector<Thing> things);
    void AddCars(MeshList& list, EntityManager& entities);

    std::vector<MeshId> meshes_;  // all that were made for this city
    std::vector<MeshId> ground_;  // those of streets and blocks
    std::vector<Group> groups_;
    SmoothMotion motion_;
};

}  // namespace city
