#pragma once

#include "engine/render/Camera.h"
#include "engine/render/Mesh.h"

#include <array>
#include <span>
#include <unordered_map>
#include <vector>

namespace engine {

struct LocalToWorld;

// One thing to be drawn, as the graphics card reads it.
struct MeshInstance {
    Vec3 Position{0, 0, 0};
    float Scale = 1;
    Quat Rotation = Identity;
    std::array<uint8_t, 4> Tint{255, 255, 255, 255};
    float WheelTurn = 0;                       // radians
    float Steering = 0;                        // radians, to the right
    std::array<uint8_t, 4> Light{0, 0, 0, 0};  // of 255: its glow; its tail lights
};
static_assert(sizeof(MeshInstance) == 48);

std::array<uint8_t, 4> PackTint(const Color& color);
// An entity as it stands there. The tint may be null.
MeshInstance InstanceOf(const LocalToWorld& at, const MeshReference& look, const MeshTint* tint);

// The light of a clear afternoon.
struct Daylight {
    Vec3 ToSun{-0.46f, 0.72f, -0.52f};
    Color Sun{1.0f, 0.93f, 0.80f};
    float SunStrength = 1.7f;
    float HazeDistance = 6500;  // metres until little is left of a colour
};

// A part of space, bounded by planes that face inwards.
struct ViewVolume {
    std::array<Vec4, 6> Planes;
    explicit ViewVolume(const Mat4& viewProjection = Mat4(1));
    bool Touches(const Vec3& center, float radius) const {
        for (const Vec4& plane : Planes) {
            if (plane.x * center.x + plane.y * center.y + plane.z * center.z + plane.w < -radius) return false;
        }
        return true;
    }
};

// All meshes of one frame, each with all of its instances, for the eye and for the sun: what the sun sees throws shadows.
//
//   list.Begin(camera);
//   list.Add(MeshNamed("Taxi"), {.Position = at});
//   renderer.Draw(list, ...);
class MeshList {
public:
    static constexpr int ShadowMaps = 2;  // a sharp one near the camera, a coarse one around it
    enum View { Eye, FirstShadow, Views = FirstShadow + ShadowMaps };

    void Begin(const Camera& camera, const Daylight& light = {}, int shadowPixels = 2048);
    // Only what is in view is kept.
    void Add(MeshId mesh, const MeshInstance& instance);

    struct Batch {
        MeshId Id;
        const Meshes::Entry* Mesh = nullptr;  // null when there is no such mesh
        float Reach = INFINITY;               // metres from the eye to the far side of the nearest instance
        int Far = -1;                         // the batch of its simpler look; -1: it has none
        std::array<std::vector<MeshInstance>, Views> Instances;
    };
    std::span<const Batch> Batches() const { return batches_; }
    // The order that hides most before it is drawn: near things first, then the wide ground.
    std::vector<uint32_t> FromNearToFar() const;
    const Camera& Eyes() const { return camera_; }
    const Daylight& Light() const { return light_; }
    const Mat4& Matrix(int view) const { return matrices_[view]; }
    float ShadowReach(int map) const { return reaches_[map]; }  // metres from the middle of the map to its border
    size_t Count(View view) const;

private:
    uint32_t BatchOf(MeshId mesh);
    void Prepare(uint32_t batch);

    Camera camera_;
    Daylight light_;
    std::array<Mat4, Views> matrices_;
    std::array<ViewVolume, Views> volumes_;
    std::array<float, ShadowMaps> reaches_{};
    float farRatio_ = 0;  // of a thing's radius to its distance, from where on it looks simple
    std::vector<Batch> batches_;
    std::unordered_map<MeshId, uint32_t> indexes_;
    MeshId lastMesh_ = MeshId::None;
    uint32_t lastBatch_ = 0;
};

}  // namespace engine
