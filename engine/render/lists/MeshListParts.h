#pragma once

#include "engine/base/Workers.h"
#include "engine/render/Material.h"
#include "engine/render/lists/SightLine.h"

#include <cstring>

// What each thread keeps while it fills a list. A city has thousands of meshes with one instance each, so everything lies in
// flat arrays that are reused: nothing is allocated, and nothing walked through to be cleared.
namespace engine {

// Items with a `State`, one for each DrawState: a hash table with open addressing.
template <typename Item>
class ByDrawState {
public:
    void Clear() {
        Items.clear();
        std::ranges::fill(slots_, 0);
    }
    // Adds an item when there is none.
    uint32_t IndexOf(const DrawState& state) {
        if (Items.size() * 2 >= slots_.size()) Grow();
        uint32_t& slot = SlotOf(state);
        if (slot == 0) {
            Items.push_back({state});
            slot = static_cast<uint32_t>(Items.size());
        }
        return slot - 1;
    }

    std::vector<Item> Items;

private:
    uint32_t& SlotOf(const DrawState& state) {
        uint64_t hash = std::bit_cast<uintptr_t>(state.Mesh) + std::bit_cast<uintptr_t>(state.Shader);
        for (const Texture* texture : state.Textures) hash = hash * 31 + std::bit_cast<uintptr_t>(texture);
        for (size_t at = hash * 0x9E3779B97F4A7C15 >> 32;; ++at) {
            uint32_t& slot = slots_[at & (slots_.size() - 1)];
            if (slot == 0 || Items[slot - 1].State == state) return slot;
        }
    }
    void Grow() {
        slots_.assign(std::max<size_t>(slots_.size() * 2, 64), 0);
        for (uint32_t i = 0; i < Items.size(); ++i) SlotOf(Items[i].State) = i + 1;
    }

    std::vector<uint32_t> slots_;  // an index plus 1; 0 is free
};

inline constexpr uint32_t NoIndex = ~0u;

// Four at a time, so both sides need room up to the next multiple of four.
inline void CopyNumbers(const float* from, size_t count, float* to) {
    for (size_t i = 0; i < ShaderPiece::MostNumbers && i < count; i += 4) std::memcpy(to + i, from + i, 4 * sizeof(float));
}

// A mesh with a material, looked up once for all instances that follow. What each of them reads comes first.
struct alignas(64) MeshList::Look {
    uint32_t Filling = 0;
    MeshId Mesh = MeshId::None;
    uintptr_t MaterialKey = 0;  // its id, or its address
    const Meshes::Entry *Far = nullptr, *Tiny = nullptr;
    std::array<const Meshes::Entry*, Meshes::Entry::Steps> Between{};
    MeshBounds Bounds;
    float GoneError = 0;  // as a share of the radius: from there on it is too small or too slim to be seen
    uint32_t PieceNumbers = 0;
    bool IsSound = false;  // its mesh and its material exist
    bool IsOpaque = true, ThrowsShadow = true, NeedsSpot = false;
    std::array<uint32_t, 56> Batches{};  // by skinned, form, opened and mirrored; NoIndex until needed
    DrawState State;                     // its mesh is null when there is none
    DrawnInstance Drawn;
    std::array<float, ShaderPiece::MostNumbers> Numbers{};
    MaterialId MissingMaterial = MaterialId::None;
    bool HasToWarn = false;
};

// Room for instances of one batch, side by side. They are written once, for all views that have them.
struct MeshList::Block {
    uint32_t First, FirstNumber, Count, Capacity;
    uint32_t Batch;
    ViewSet Views;
};

// What one thread has of one DrawState.
struct MeshList::Batch {
    DrawState State;
    int Decal = 0;
    float Reach = INFINITY;                              // metres from the eye to the far side of the nearest instance
    std::array<uint32_t, 1 << SeeThrough> OpenBlocks{};  // by their views: an index plus 1; 0 is none
    // Neighbours mostly have the same views. Guessing that, the processor need not wait for the culling.
    ViewSet LastViews = 0;
    uint32_t LastBlock = 0;
};

// See-through instances that are sorted as one.
struct MeshList::Layer {
    float Distance, Radius;
    Vec3 Center;
    Vec3 Facing;  // of something flat, towards the eye; else zero
    const Part* Owner;
    Block Instances;
};

// A person near the way from the eye to the player, or something that thins out with another thing.
struct MeshList::Companion {
    MeshId Mesh;
    uintptr_t MaterialKey;
    DrawnInstance Drawn;
    const SceneObject* Object;
    uint32_t Whole;
    bool IsPerson, IsLeftOut;
    uint32_t FirstBone, Bones;
    std::array<float, ShaderPiece::MostNumbers> Numbers;
};

struct alignas(64) MeshList::Part {
    ByDrawState<Batch> Batches;
    std::vector<Block> Blocks;  // of what is opaque
    std::vector<Layer> Layers;
    std::vector<DrawnLamp> Lamps;
    std::vector<ThinnedThing> Vehicles;  // that need a spot on the ground, thin or not
    std::vector<ThinnedThing> Thinned;
    std::vector<Companion> Companions;
    std::vector<Placement> BonesOfCompanions;

    std::vector<DrawnInstance> Instances;
    std::vector<float> Numbers;
    uint32_t UsedInstances = 0, UsedNumbers = 0;

    static constexpr int LookBits = 10;
    std::array<Look, 1 << LookBits> Looks;  // a cache

    struct RecentMesh {
        uint32_t Filling = 0;
        MeshId Id = MeshId::None;
        Meshes::Looks Looks;
    };
    std::array<RecentMesh, 64> RecentMeshes;  // a cache too, for a few meshes with thousands of materials

    void Clear();
    Block Allocate(uint32_t batch, ViewSet views, uint32_t capacity);
    Block& OpenBlock(uint32_t batch, ViewSet views);
    // For an opaque instance that ends `reach` metres from the eye.
    Block& BlockWithRoom(uint32_t index, ViewSet views, float reach) {
        Batch& batch = Batches.Items[index];
        if (views & 1 << Eye) batch.Reach = std::min(batch.Reach, reach);
        if (views == batch.LastViews && Blocks[batch.LastBlock].Count < Blocks[batch.LastBlock].Capacity) [[likely]]
            return Blocks[batch.LastBlock];
        return OpenBlock(index, views);
    }
    Run RunOf(const Block& block) const { return {{&Instances[block.First], block.Count}, Numbers.data() + block.FirstNumber}; }

    // That one, or the entry to replace with it.
    Look& LookOf(MeshId mesh, uintptr_t material, uint32_t filling) {
        constexpr size_t Ways = 4;
        const size_t first =
            (static_cast<uint64_t>(mesh) * 0x9E3779B97F4A7C15 ^ material * 0xD6E8FEB86659FD93) >> (64 - LookBits);
        for (size_t way = 0; way < Ways; ++way) {
            Look& look = Looks[first ^ way];
            if (look.Filling != filling || (look.Mesh == mesh && look.MaterialKey == material)) return look;
        }
        return Looks[first];
    }

    Meshes::Looks LooksOf(MeshId mesh, uint32_t filling) {
        RecentMesh& recent = RecentMeshes[static_cast<size_t>(mesh) % RecentMeshes.size()];
        if (recent.Filling != filling || recent.Id != mesh) recent = {filling, mesh, Meshes::LooksOf(mesh)};
        return recent.Looks;
    }
};

inline MeshList::Part& MeshList::PartOfThisThread() const { return *parts_[static_cast<size_t>(Workers::ThisThread())]; }

// The shadow maps in which something belongs. Seen from the sun a thing lies on its own shadow, so the coarse map does without
// what the sharp one shows. Nor is a shadow drawn that falls where nobody looks, or that would only be a pixel or two.
inline MeshList::ViewSet MeshList::ShadowsOf(const Vec3& center, float radius) const {
    static_assert(ShadowMaps == 2);
    constexpr float SharpShare = 0.8f;  // a little less than in the shaders
    const auto touches = [&](int map) {
        return radius * static_cast<float>(from_.ShadowPixels) > 2 * reaches_[map] && sunlit_[map].Touches(center, radius);
    };
    const bool isSharp = touches(0), isCoarse = touches(1) && !sunlit_[0].Holds(center, radius, SharpShare);
    if (!isSharp && !isCoarse) return 0;
    const float height = std::max(center.y + radius - lowestGround_, 0.0f);
    if (!seen_.Touches(center, center + alongShadows_ * height, radius)) return 0;
    return ViewSet{isSharp} << FirstShadow | ViewSet{isCoarse} << (FirstShadow + 1);
}

[[gnu::always_inline]] inline MeshList::ViewSet MeshList::ViewsOf(const Vec3& center, float radius, bool throwsShadow) const {
    const ViewSet seen = ViewSet{Sees(center, radius)} << Eye;
    return throwsShadow && from_.ShadowPixels > 0 ? seen | ShadowsOf(center, radius) : seen;
}

// The batches of all threads that have one DrawState.
struct MeshList::Group {
    DrawState State;
    int Decal = 0;
    float Reach = INFINITY;
    struct InView {
        uint32_t Runs = 0, Instances = 0;
        uint32_t NextRun = 0;
    };
    std::array<InView, SeeThrough> In{};
};

struct MeshList::Sorting {
    ByDrawState<Group> Groups;
    std::vector<uint32_t> GroupOfBatch, GroupOfBlock;  // of one part, and of all in turn
    std::vector<uint64_t> Order, Spare;
    std::vector<const Layer*> Unsorted;
    std::vector<Layer> Layers;
};

}  // namespace engine
