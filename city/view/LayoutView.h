#pragma once

#include "city/ground/CityLayout.h"
#include "engine/entities/RecordRef.h"
#include "engine/render/MeshList.h"

namespace engine {
class EntityManager;
}

namespace city {

// The meshes of one layout: the plane, and each block's houses and trees. They go with this object.
class LayoutView {
public:
    explicit LayoutView(RecordRef<CityLayout> layout);

    const RecordRef<CityLayout>& Layout() const { return layout_; }
    // All of the plane, and the blocks whose entity is loaded.
    void AddTo(MeshList& list, EntityManager& entities) const;
    void AddAllTo(MeshList& list) const;
    void AddHousesTo(MeshList& list, EntityManager& entities) const;  // for its horizon

private:
    struct Block {
        Scenery Houses;
        Scenery FarThings;  // from far away, its trees are one mesh
    };

    void AddPlane(MeshList& list) const;
    void AddBlock(MeshList& list, size_t index) const;

    RecordRef<CityLayout> layout_;
    std::vector<Scenery> plane_, rails_;
    std::vector<Block> blocks_;  // as in the layout
};

}  // namespace city
