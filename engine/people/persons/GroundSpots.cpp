#include "engine/people/GroundSpots.h"

#include "engine/base/Workers.h"
#include "engine/people/Person.h"
#include "engine/render/Material.h"
#include "engine/render/SceneView.h"

namespace engine {

namespace {

// A black disc of radius 1 that fades towards its rim.
Mesh Disc() {
    constexpr uint32_t Sides = 12;
    constexpr Vec2 Rings[] = {{0.35f, 0.8f}, {0.68f, 0.28f}, {1, 0}};  // radius, opacity
    Mesh mesh{.Decal = 1};
    const auto add = [&](const Vec3& at, float opacity) {
        mesh.Vertices.push_back({at, PackNormal(Up), Surface::Plain, {0, 0, 0, PackShare(opacity)}, Zero});
    };
    add(Zero, 1);
    for (uint32_t ring = 0; ring < std::size(Rings); ++ring) {
        for (uint32_t i = 0; i < Sides; ++i) {
            add(AngleAxis(360.0f / Sides * static_cast<float>(i), Up) * Forward * Rings[ring].x, Rings[ring].y);
            const uint32_t here = 1 + ring * Sides + i, next = 1 + ring * Sides + (i + 1) % Sides;
            if (ring == 0) mesh.Triangles.insert(mesh.Triangles.end(), {here, next, 0});
            else mesh.Triangles.insert(mesh.Triangles.end(), {here, next, next - Sides, here, next - Sides, here - Sides});
        }
    }
    return mesh;
}
MESH("GroundSpot", Disc);
MATERIAL("GroundSpot", {.Blending = Blend::SeeThrough});

constexpr float Radius = 0.4f;

// It lies between the feet, and stretches with the stride.
Placement SpotOfStride(const Vec3& left, const Vec3& right, const Vec3& belowHips) {
    const Vec3 stride = Flat(right - left), middle = belowHips + Flat(Lerp(left, right, 0.5f) - belowHips) * 0.4f;
    return Placement::Of(middle, LookRotation(stride), {Radius, 1, Radius + Length(stride) * 0.3f});
}

void AddSpot(MeshList& list, const Person& person) {
    const SceneObject& object = person.Owner();
    if (!person.IsActiveAndEnabled() || object.IsTemplate() || !person.HasBody() || !list.Shows(object.Layer())) return;
    const GroundSpot spot(list, object.Position());
    if (!spot.IsSeen()) return;
    const auto toes = [&](Bone bone) { return spot.FollowsTheFeet() ? person.BoneObject(bone).Position() : Zero; };
    spot.Add({person.BoneObject(Bone::Hips).Position(), toes(Bone::LeftToes), toes(Bone::RightToes)}, person.groundSpot);
}

class GroundSpots : public SceneDrawer {
    void AddTo(MeshList& list, const DrawnScene&) override {
        constexpr size_t Grain = 32;
        const std::span<Component* const> all = *TypeInfo::Of<Person>().Living;
        Workers::Shared().Run(static_cast<int>((all.size() + Grain - 1) / Grain), [&](int part) {
            for (size_t i = part * Grain; i < std::min((part + 1) * Grain, all.size()); ++i)
                AddSpot(list, static_cast<const Person&>(*all[i]));
        });
    }
};
SCENE_DRAWER(GroundSpots);

}  // namespace

void GroundSpot::Add(const Footing& footing, float darkness) const {
    constexpr float Darkest = 0.42f, Fading = 20;
    const Vec3 below(footing.Hips.x, ground_.y + 0.01f, footing.Hips.z);
    const float upright = std::clamp((footing.Hips.y - ground_.y - 0.25f) * 4, 0.0f, 1.0f);
    const float strength = darkness * upright * std::min((Farthest - distance_) / Fading, 1.0f);
    if (strength <= 0 || DistanceSquared(below, ground_) > 1) return;
    InstanceDraft draft(list_, MeshNamed("GroundSpot"), MaterialNamed("GroundSpot"));
    draft.Paint({1, 1, 1, Darkest * strength});
    draft.AddAt(FollowsTheFeet() ? SpotOfStride(footing.LeftToes, footing.RightToes, below)
                                 : Placement::Of(below, Identity, Vec3(Radius * 1.15f)));
}

}  // namespace engine
