#pragma once

#include "city/view/LayoutView.h"
#include "engine/base/Clock.h"
#include "engine/entities/Component.h"
#include "engine/render/MeshList.h"

namespace engine {
class EntityManager;
}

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

// What a city looks like. All of it is read from the entities, and nothing is written to them. The meshes of the world's layout
// are made when one appears, and let go with it.
class CityView {
public:
    void AddTo(MeshList& list, EntityManager& entities, double now, float step);

private:
    void AddLayout(MeshList& list, EntityManager& entities);
    void AddCars(MeshList& list, EntityManager& entities);

    std::optional<LayoutView> layout_;
    SmoothMotion motion_;
};

}  // namespace city
