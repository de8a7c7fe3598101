#pragma once

#include "city/view/LayoutMeshes.h"
#include "engine/entities/RecordRef.h"
#include "engine/render/MeshList.h"

namespace engine {
class EntityManager;
}

namespace city {

// The meshes of one layout: the plane, and each block's houses and trees. They go with this object.
class LayoutView {
public:
    // Of the last view it takes what stays as it is.
    explicit LayoutView(RecordRef<CityLayout> layout, const LayoutView* last = nullptr);

    const RecordRef<CityLayout>& Layout() const { return layout_; }
    // All of the plane, and the blocks whose entity is loaded.
    void AddTo(MeshList& list, EntityManager& entities, double worldTime);
    void AddAllTo(MeshList& list) const;
    void AddHousesTo(MeshList& list, EntityManager& entities) const;  // for its horizon

private:
    // One that may stand between the eye and the player. Then it sinks into the ground, and only its outline stays.
    struct SingleHouse {
        Scenery Whole, Outline;
        float Sunk = 0;  // a share
    };
    struct Block {
        Scenery Houses;
        Scenery FarThings;                 // from far away, its trees are one mesh
        std::vector<SingleHouse> Singles;  // as in the layout; empty until one of them sinks
        bool IsWhole() const;
    };

    void AddPlane(MeshList& list) const;
    void AddBlock(MeshList& list, size_t index) const;
    void AddHouses(MeshList& list, size_t index) const;
    // Those on the ground that has to be free.
    void SinkHouses(size_t index, const std::optional<Footprint>& free, Vec2 eye, float share);

    RecordRef<CityLayout> layout_;
    std::vector<TileLook> tiles_;
    std::vector<Scenery> plane_, rails_;  // theirs, and what else lies there
    std::vector<Block> blocks_;           // as in the layout
    double drawnAt_ = 0;                  // in the world's time
};

}  // namespace city
