#include "city/view/LayoutView.h"

#include "city/ground/Components.h"
#include "city/view/LayoutMeshes.h"
#include "engine/base/Memory.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"

namespace city {

namespace {

// By ThingKind.
constexpr MeshId ThingMeshes[] = {MeshNamed("Linden"), MeshNamed("Birch"), MeshNamed("Fir"), MeshNamed("StreetLamp")};

void ExpectMemoryFor(const CityLayout& layout) {
    constexpr double BytesOfHouse = 13000, BytesOfThing = 7000;  // measured, with the copies of a software renderer
    double bytes = 0;
    for (const BlockLayout& block : layout.Blocks)
        bytes +=
            BytesOfHouse * static_cast<double>(block.Houses.size()) + BytesOfThing * static_cast<double>(block.Things.size());
    ExpectMemory(bytes, "the houses and trees of this city");
}

}  // namespace

LayoutView::LayoutView(RecordRef<CityLayout> layout) : layout_(std::move(layout)) {
    ExpectMemoryFor(*layout_);
    for (TileMeshes& tile : MakeGroundMeshes(*layout_)) {
        plane_.push_back(Keep(std::move(tile.Floor)));
        plane_.push_back(Keep(std::move(tile.Paint)));
    }

    std::vector<const Mesh*> farLooks;  // looked up here, because the library makes a mesh when it is first asked for
    for (const MeshId kind : ThingMeshes) farLooks.push_back(&Meshes::Find(FarMesh(kind))->Shape);
    const std::vector<BlockLayout>& blocks = layout_->Blocks;
    std::vector<Mesh> houses(blocks.size()), things(blocks.size());
    Workers::Shared().Run(static_cast<int>(blocks.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        houses[i] = MakeHouseMesh(blocks[i].Houses);
        MeshBuilder build;
        for (const Thing& thing : blocks[i].Things)
            build.Copy(*farLooks[static_cast<size_t>(thing.Kind)], thing.Position, thing.Rotation, thing.Scale);
        things[i] = build.Take();
    });
    for (size_t i = 0; i < blocks.size(); ++i) {
        Block& block =
            blocks_.emplace_back(Block{.Houses = Keep(std::move(houses[i])), .FarThings = Keep(std::move(things[i]))});
        if (block.FarThings != MeshId::None) block.Things = Meshes::Find(block.FarThings)->Bounds;
    }
}

LayoutView::~LayoutView() {
    for (const MeshId mesh : meshes_) Meshes::Remove(mesh);
}

MeshId LayoutView::Keep(Mesh mesh) {
    if (mesh.Triangles.empty()) return MeshId::None;
    static uint64_t count = 0;  // all peers share the library, and a draw list may still know the meshes of the last layout
    MeshId id;
    do id = MeshNamed(fmt::format("City/{}", count++));
    while (Meshes::Has(id));
    Meshes::Add(id, std::move(mesh));
    return meshes_.emplace_back(id);
}

void LayoutView::AddTo(MeshList& list, EntityManager& entities) const {
    AddPlane(list);
    Query<const CityBlockComponent> loaded(entities);
    loaded.Parallel([&](const CityBlockComponent& entity) { AddBlock(list, static_cast<size_t>(entity.Index)); });
}

void LayoutView::AddAllTo(MeshList& list) const {
    AddPlane(list);
    for (size_t index = 0; index < blocks_.size(); ++index) AddBlock(list, index);
}

void LayoutView::AddPlane(MeshList& list) const {
    Workers::Shared().Run(static_cast<int>(plane_.size()), [&](int i) { list.Add(plane_[static_cast<size_t>(i)], {}); });
}

void LayoutView::AddBlock(MeshList& list, size_t index) const {
    constexpr float Near = 200;  // metres
    const Block& block = blocks_.at(index);
    list.Add(block.Houses, {});
    if (Distance(block.Things.Center, list.Eyes().Position) > block.Things.Radius + Near) return list.Add(block.FarThings, {});
    for (const Thing& thing : layout_->Blocks[index].Things) {
        list.Add(ThingMeshes[static_cast<size_t>(thing.Kind)],
                 {.Position = thing.Position, .Scale = thing.Scale, .Rotation = thing.Rotation});
    }
}

}  // namespace city
