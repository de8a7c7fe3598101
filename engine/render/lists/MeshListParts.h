#pragma once

#include "engine/render/Material.h"
#include "engine/render/MeshList.h"

#include <unordered_map>

// What each thread keeps while it fills a list.
namespace engine {

// The instances of one DrawState.
struct MeshList::Batch {
    struct Instances {
        std::vector<DrawnInstance> Drawn;
        std::vector<float> Numbers;
    };
    const DrawState* State = nullptr;
    std::array<Instances, Views> In;
    float Reach = INFINITY;  // metres from the eye to the far side of the nearest instance
    uint32_t Filling = 0;    // that used it last
    Batch* Next = nullptr;   // the same batch of another thread
};

// A mesh with a material, looked up once for all instances that follow.
struct MeshList::Look {
    uint32_t Filling = 0;
    MeshId Mesh = MeshId::None;
    uintptr_t MaterialKey = 0;  // its id, or its address

    DrawState State;  // its mesh is null when there is none
    const Meshes::Entry* Far = nullptr;
    MeshBounds Bounds;
    bool IsOpaque = true, IsDecal = false;
    std::array<std::array<Batch*, 2>, 2> Batches{};  // by far and by mirrored; null until needed
    DrawnInstance Drawn;
    std::array<float, ShaderPiece::MostNumbers> Numbers{};
};

// See-through instances that are sorted as one.
struct MeshList::Layer {
    float Distance;
    float Radius;
    Vec3 Center;
    Vec3 Facing;  // of something flat, towards the eye; else zero
    const Batch* In;
    uint32_t First, Count;
};

struct alignas(64) MeshList::Part {
    struct Hash {
        size_t operator()(const DrawState& state) const {
            return (std::bit_cast<size_t>(state.Mesh) * 31 + std::bit_cast<size_t>(state.Textures[0])) * 31 +
                   std::bit_cast<size_t>(state.Textures[1]) + std::bit_cast<size_t>(state.Shader);
        }
    };
    static constexpr int LookBits = 9;

    std::unordered_map<DrawState, Batch, Hash> Batches;
    std::vector<Layer> Layers;
    std::vector<DrawnLamp> Lamps;
    std::array<Look, 1 << LookBits> Looks;  // a direct-mapped cache

    void Clear(uint32_t filling);
    Batch& BatchOf(const DrawState& state, uint32_t filling) {
        const auto entry = Batches.try_emplace(state).first;
        entry->second.State = &entry->first;
        entry->second.Filling = filling;
        return entry->second;
    }
    Look& LookOf(MeshId mesh, uintptr_t material) {
        const uint64_t mixed = (static_cast<uint64_t>(mesh) << 32 ^ material) * 0x9E3779B97F4A7C15;
        return Looks[mixed >> (64 - LookBits)];
    }
};

}  // namespace engine
