/*
 * Holds the meshes of a layout and adds them to the lists of things to draw. The constructor makes
 * all of them, ground first and then houses and things block by block on the workers, and takes
 * over unchanged tiles from an earlier view. AddTo adds the ground and the loaded blocks, while
 * AddAllTo adds every block. Houses that hide the ground the main view should see sink into it:
 * SinkHouses moves them on with time, and AddHouses draws them as far as they have sunk. Only the
 * main view changes that state; others show whole houses.
 */
#include "city/view/LayoutView.h"

#include "city/ground/Components.h"
#include "city/ground/HousesInView.h"
#include "engine/base/Memory.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"

namespace city {

namespace {

// By ThingKind.
constexpr MeshId ThingMeshes[] = {MeshNamed("Linden"), MeshNamed("Birch"), MeshNamed("Fir"), MeshNamed("StreetLamp")};

// Announces the memory before any mesh is made. 1000 houses and 5000 things come to 10 + 6 = 16
// million bytes.
void ExpectMemoryFor(const CityLayout& layout) {
    constexpr double BytesOfHouse = 10000, BytesOfThing = 1200;  // their meshes, and a software renderer's copies
    double bytes = 0;
    for (const BlockLayout& block : layout.Blocks) {
        bytes +=
            BytesOfHouse * static_cast<double>(block.Houses.size()) + BytesOfThing * static_cast<double>(block.Things.size());
    }
    ExpectMemory(bytes, "the houses and trees of this city");
}

// The ground that no house may hide, or nothing if this view doesn't look past houses.
std::optional<Footprint> FreeGroundOf(const MeshList& list) {
    const Viewpoint& from = list.From();
    if (!from.SeesPastHousesTo) return std::nullopt;
    return GroundInView(from.Eyes.Position, *from.SeesPastHousesTo);
}

}  // namespace

LayoutView::LayoutView(RecordRef<CityLayout> layout, const LayoutView* last) : layout_(std::move(layout)) {
    // From here on only the member may be used, as the parameter has been moved from.
    ExpectMemoryFor(*layout_);
    // So many metres the simple meshes are wrong by.
    constexpr float HouseError = 0.7f, TreeError = 0.7f;
    // On terrain no tile looks are kept, so a later view that gets this one as its last makes all
    // its tiles anew.
    if (layout_->Terrain) {
        for (Mesh& mesh : layout_->Terrain->MakeMeshes()) plane_.emplace_back(std::move(mesh));
        for (const GroundTile& tile : layout_->Tiles)
            for (const Track& track : tile.Tracks) rails_.emplace_back(MakeRailsOnHills(track, *layout_));
    } else {
        tiles_ = last ? MakeGround(*layout_, *last->layout_, last->tiles_) : MakeGround(*layout_, {}, {});
        // The tiles stay stored beside these copies, since the next view compares and reuses them
        // tile by tile.
        for (const TileLook& tile : tiles_) {
            plane_.push_back(tile.Floor);
            plane_.push_back(tile.Paint);
            if (tile.Rails) rails_.push_back(*tile.Rails);
        }
    }
    plane_.emplace_back(MakeShoreMesh(*layout_));

    // Looked up here, because the library makes a mesh when it is first asked for.
    std::vector<const Mesh*> farLooks, tinyLooks;
    for (const MeshId kind : ThingMeshes) {
        farLooks.push_back(&Meshes::Find(FarMesh(kind))->Shape);
        tinyLooks.push_back(&Meshes::Find(TinyMesh(kind))->Shape);
    }
    const std::vector<BlockLayout>& blocks = layout_->Blocks;
    // Sized before the jobs start, as each of them fills just its own block.
    blocks_.resize(blocks.size());
    Workers::Shared().Run(static_cast<int>(blocks.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        blocks_[i].Houses = Scenery(MakeHouseMesh(blocks[i].Houses), MakeSimpleHouseMesh(blocks[i].Houses), HouseError);
        // Joins all things of a block into one mesh. The looks are indexed by kind and so must
        // stand in the order of ThingMeshes.
        const auto thingsAs = [&](std::span<const Mesh* const> looks) {
            MeshBuilder build;
            for (const Thing& thing : blocks[i].Things)
                build.Copy(*looks[static_cast<size_t>(thing.Kind)], thing.Position, thing.Rotation, thing.Scale);
            return build.Take();
        };
        blocks_[i].FarThings = Scenery(thingsAs(farLooks), thingsAs(tinyLooks), TreeError);
    });
}

void LayoutView::AddTo(MeshList& list, EntityManager& entities, double worldTime) {
    constexpr float Sinking = 0.2f;  // seconds
    AddPlane(list);
    const bool isMain = list.From().IsMain;
    // The part of a full sinking that the time since the last main picture allows: 1/60 s gives
    // 0.083, so a house is gone after about 12 pictures. Other views leave drawnAt_ alone, or they
    // would use up the main view's time.
    const float share = isMain ? static_cast<float>(worldTime - std::exchange(drawnAt_, worldTime)) / Sinking : 0;
    const std::optional<Footprint> free = FreeGroundOf(list);
    Query<const CityBlockComponent> loaded(entities);
    // Blocks are handled in parallel, and each call changes only the block of its index, so no two
    // loaded entities may share one.
    loaded.Parallel([&](const CityBlockComponent& entity) {
        const auto index = static_cast<size_t>(entity.Index);
        if (isMain) SinkHouses(index, free, FromAbove(list.Eyes().Position), share);
        AddBlock(list, index);
    });
}

// Leaves out houses that are sinking or stand on ground that must stay visible, since what lies
// behind them is to be seen.
void LayoutView::AddHousesTo(MeshList& list, EntityManager& entities) const {
    constexpr float Farthest = 400;  // metres
    if (!list.Shows(0)) return;
    const std::optional<Footprint> free = FreeGroundOf(list);
    Query<const CityBlockComponent> loaded(entities);
    loaded.Each([&](const CityBlockComponent& entity) {
        const auto index = static_cast<size_t>(entity.Index);
        const MeshBounds& bounds = blocks_.at(index).Houses.Bounds();
        // Measured to the edge of the block's bounding sphere, not to its centre.
        const float distance = Distance(bounds.Center, list.Eyes().Position) - bounds.Radius;
        if (distance > Farthest || !list.Sees(bounds.Center, bounds.Radius)) return;
        const std::vector<House>& houses = layout_->Blocks[index].Houses;
        for (size_t i = 0; i < houses.size(); ++i) {
            // Singles is empty until a house of the block has once been in the way, so this must
            // be asked before indexing it.
            const bool isSunk = list.From().IsMain && !blocks_[index].Singles.empty() && blocks_[index].Singles[i].Sunk > 0;
            if (!isSunk && !(free && free->Overlaps(houses[i].Outline)))
                list.Houses().Add(houses[i].Outline, houses[i].Door.Position.y + houses[i].Height);
        }
    });
}

bool LayoutView::Block::IsWhole() const {
    // Also true while there are no single houses yet.
    return std::ranges::all_of(Singles, [](const SingleHouse& house) { return house.Sunk == 0; });
}

void LayoutView::SinkHouses(size_t index, const std::optional<Footprint>& free, Vec2 eye, float share) {
    constexpr float Patience = 2, Around = 3;  // metres; a house rises once it is that far out of the way
    Block& block = blocks_.at(index);
    const std::vector<House>& houses = layout_->Blocks[index].Houses;
    const auto isInTheWay = [&](const House& house) { return free && free->Overlaps(house.Outline); };
    // Meshes for single houses are made only once one of them is in the way, and are kept from
    // then on. The block's bounds are tested first, which spares most blocks the look at each
    // outline.
    if (block.Singles.empty()) {
        const bool isNear = free && free->Bounds().Touches(layout_->Blocks[index].Bounds);
        if (!isNear || std::ranges::none_of(houses, isInTheWay)) return;
        for (const House& house : houses)
            block.Singles.emplace_back(Scenery(MakeHouseMesh({&house, 1})), Scenery(MakeHouseOutlineMesh(house)));
    }
    for (size_t i = 0; i < houses.size(); ++i) {
        float& sunk = block.Singles[i].Sunk;
        // A house starts to sink when it overlaps the free ground, but rises only when it is 2 m
        // clear of it. Otherwise it would bob up and down at the edge as the view moves.
        const bool sinks = isInTheWay(houses[i]) || (sunk > 0 && free && free->Grown(Patience).Overlaps(houses[i].Outline));
        sunk = std::clamp(sunk + (sinks ? share : -share), 0.0f, 1.0f);
        // Around the eye it goes at once, or its roof would fill the picture on its way down.
        if (sinks && IsInside(Shifted(houses[i].Outline, -Around), eye)) sunk = 1;
    }
}

void LayoutView::AddHouses(MeshList& list, size_t index) const {
    const Block& block = blocks_[index];
    if (!list.From().IsMain || block.IsWhole()) return list.Add(block.Houses);
    // The block's joined mesh still throws the shadow, so that it doesn't change while houses
    // sink. The single ones therefore appear in the picture only.
    list.Add(block.Houses, {.In = MeshList::Shown::Shadow});
    for (size_t i = 0; i < block.Singles.size(); ++i) {
        const SingleHouse& house = block.Singles[i];
        // The outline shows from the first moment of sinking, and the whole house until the last.
        // Half sunk, a house of 10 m is drawn 5 m lower.
        if (house.Sunk > 0) list.Add(house.Outline, {.In = MeshList::Shown::Picture});
        const float depth = house.Sunk * house.Whole.Bounds().Size.y;
        if (house.Sunk < 1) list.Add(house.Whole, {.In = MeshList::Shown::Picture, .Depth = depth});
    }
}

// Needs no entities and moves no houses: they are shown as the last main picture left them.
void LayoutView::AddAllTo(MeshList& list) const {
    AddPlane(list);
    for (size_t index = 0; index < blocks_.size(); ++index) AddBlock(list, index);
}

void LayoutView::AddPlane(MeshList& list) const {
    constexpr size_t Grain = 128;
    // Rounded up, so that the rest gets a part too: 300 pieces make 3 parts, of 128, 128 and 44.
    Workers::Shared().Run(static_cast<int>((plane_.size() + Grain - 1) / Grain), [&](int part) {
        const size_t first = static_cast<size_t>(part) * Grain;
        for (size_t i = first; i < std::min(first + Grain, plane_.size()); ++i) list.Add(plane_[i]);
    });
    constexpr float SleepersBlend = 400;  // metres
    for (const Scenery& rails : rails_) {
        // Rails farther off than this from the edge of their bounds are left out.
        if (Distance(rails.Bounds().Center, list.Eyes().Position) < rails.Bounds().Radius + SleepersBlend) list.Add(rails);
    }
}

void LayoutView::AddBlock(MeshList& list, size_t index) const {
    constexpr float Near = 200;  // metres
    const Block& block = blocks_.at(index);
    AddHouses(list, index);
    const MeshBounds& things = block.FarThings.Bounds();
    // Beyond this distance all things of the block go in as one joined mesh. Nearer, each is added
    // by its own mesh and place.
    if (Distance(things.Center, list.Eyes().Position) > things.Radius + Near) return list.Add(block.FarThings);
    for (const Thing& thing : layout_->Blocks[index].Things) {
        list.Add(ThingMeshes[static_cast<size_t>(thing.Kind)],
                 {.Position = thing.Position, .Scale = thing.Scale, .Rotation = thing.Rotation});
    }
}

}  // namespace city
