#pragma once

#include "city/ground/CityLayout.h"
#include "engine/entities/RecordRef.h"
#include "engine/render/MeshList.h"

namespace engine {
class EntityManager;
}

namespace city {

// The meshes of one layout: the plane, and each block's houses, trees and lamps. They go with this object.
class LayoutView {
public:
    explicit LayoutView(RecordRef<CityLayout> layout);
    ~LayoutView();
    LayoutView(const LayoutView&) = delete;

    const RecordRef<CityLayout>& Layout() const { return layout_; }
    // All of the plane, and the blocks whose entity is loaded.
    void AddTo(MeshList& list, EntityManager& entities) const;
    void AddAllTo(MeshList& list) const;

private:
    struct Block {
        MeshId Houses;
        MeshId FarThings;  // from far away, its trees and lamps are one mesh
        MeshBounds Things;
    };

    void AddPlane(MeshList& list) const;
    void AddBlock(MeshList& list, size_t index) const;
    MeshId Keep(Mesh mesh);  // none for an empty one

    RecordRef<CityLayout> layout_;
    std::vector<MeshId> meshes_;  // all that were made
    std::vector<MeshId> plane_;
    std::vector<Block> blocks_;  // as in the layout
};

}  // namespace city
