#pragma once

#include "engine/render/Material.h"
#include "engine/render/MeshList.h"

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

// A mesh with a material, looked up once for all instances that follow.
struct MeshList::Look {
    uint32_t Filling = 0;
    MeshId Mesh = MeshId::None;
    uintptr_t MaterialKey = 0;  // its id, or its address

    DrawState State;  // its mesh is null when there is none
    const Meshes::Entry* Far = nullptr;
    MeshBounds Bounds;
    MaterialId MissingMaterial = MaterialId::None;
    bool HasToWarn = false;
    bool IsOpaque = true;
    int Decal = 0;
    std::array<uint32_t, 8> Batches{};  // by skinned, far and mirrored; NoIndex until needed
    DrawnInstance Drawn;
    std::array<float, ShaderPiece::MostNumbers> Numbers{};
};

// Room for instances of one batch, side by side.
struct MeshList::Block {
    uint32_t First, FirstNumber, Count, Capacity;
    uint32_t Previous = NoIndex;  // of the same batch and view
};

// What one thread has of one DrawState.
struct MeshList::Batch {
    DrawState State;
    int Decal = 0;
    float Reach = INFINITY;  // metres from the eye to the far side of the nearest instance
    std::array<uint32_t, SeeThrough> LastBlocks{NoIndex, NoIndex, NoIndex};

    // Finish chains the batches of all threads.
    const Part* Owner = nullptr;
    const Batch* Next = nullptr;
};

// See-through instances that are sorted as one.
struct MeshList::Layer {
    float Distance, Radius;
    Vec3 Center;
    Vec3 Facing;  // of something flat, towards the eye; else zero
    const Part* Owner;
    uint32_t Batch;
    Block Instances;
};

struct alignas(64) MeshList::Part {
    ByDrawState<Batch> Batches;
    std::vector<Block> Blocks;
    std::vector<Layer> Layers;
    std::vector<DrawnLamp> Lamps;

    std::vector<DrawnInstance> Instances;
    std::vector<float> Numbers;
    uint32_t UsedInstances = 0, UsedNumbers = 0;

    static constexpr int LookBits = 10;
    std::array<Look, 1 << LookBits> Looks;  // a cache

    void Clear();
    Block Allocate(uint32_t capacity, size_t numbersEach);
    Block& BlockWithRoom(Batch& batch, int view);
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
};

// The batches of all threads that have one DrawState.
struct MeshList::Group {
    DrawState State;
    int Decal = 0;
    float Reach = INFINITY;
    const Batch* First = nullptr;
};

struct MeshList::Sorting {
    ByDrawState<Group> Groups;
    std::vector<uint64_t> Order;
    std::vector<Layer> Layers;
};

}  // namespace engine
