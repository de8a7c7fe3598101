/*
 * Draws a soft dark spot on the ground below each person in view. The drawer shares the living
 * persons out among the workers, in slices. For each one AddSpot drops whoever is not to be drawn
 * and reads the bones, and GroundSpot::Add then picks one of three shapes: along a lying body,
 * along the stride, or a plain round one. All three are the same disc mesh, placed and stretched
 * differently.
 */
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
    // Vertex 0 is the centre, and vertex i of a ring is 1 + ring * 12 + i. The modulo closes the
    // circle: for ring 1 and i = 11, here is 24 and next is 13, and the two below them in ring 0
    // are 12 and 1.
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
    // Only the flat part of the way towards the feet is added, so the spot keeps the height of
    // belowHips even while a foot is raised.
    const Vec3 stride = Flat(right - left), middle = belowHips + Flat(Lerp(left, right, 0.5f) - belowHips) * 0.4f;
    return Placement::Of(middle, LookRotation(stride), {Radius, 1, Radius + Length(stride) * 0.3f});
}

// It reaches from head to toes.
Placement SpotOfBody(const Vec3& left, const Vec3& right, const Vec3& belowHips) {
    constexpr float HalfWidth = 0.75f, Shortest = 0.8f;
    const Vec3 legs = Flat(Lerp(left, right, 0.5f) - belowHips);
    // The disc is centred below the hips, so stretching it along the legs makes it reach as far
    // towards the head. Legs of 0.9 m give 1.17 m to each side; below about 0.62 m, as when he is
    // curled up, Shortest takes over.
    return Placement::Of(belowHips, LookRotation(legs), {HalfWidth, 1, std::max(Length(legs) * 1.3f, Shortest)});
}

void AddSpot(MeshList& list, const Person& person) {
    const SceneObject& object = person.Owner();
    if (!person.IsActiveAndEnabled() || object.IsTemplate() || !person.HasBody() || !list.Shows(object.Layer())) return;
    const GroundSpot spot(list, object.Position());
    if (!spot.IsSeen()) return;
    const Vec3 hips = person.BoneObject(Bone::Hips).Position();
    // Add asks FollowsTheFeet about the same hips before it uses a stride, so these zeros never
    // become one.
    const auto toes = [&](Bone bone) { return spot.FollowsTheFeet(hips) ? person.BoneObject(bone).Position() : Zero; };
    spot.Add({hips, toes(Bone::LeftToes), toes(Bone::RightToes)}, person.groundSpot);
}

class GroundSpots : public SceneDrawer {
    void AddTo(MeshList& list, const DrawnScene&) override {
        constexpr size_t Grain = 32;
        const std::span<Component* const> all = *TypeInfo::Of<Person>().Living;
        // Rounded up, so that the last slice may be short: 70 persons make 3 parts, and the third
        // covers 64 to 69.
        Workers::Shared().Run(static_cast<int>((all.size() + Grain - 1) / Grain), [&](int part) {
            for (size_t i = part * Grain; i < std::min((part + 1) * Grain, all.size()); ++i)
                AddSpot(list, static_cast<const Person&>(*all[i]));
        });
    }
};
SCENE_DRAWER(GroundSpots);

}  // namespace

void GroundSpot::Add(const Footing& footing, float darkness) const {
    constexpr float Darkest = 0.42f, DarkestOfBody = 0.65f, Fading = 20;
    constexpr float Aside = 1, Kerb = 0.25f, Thickness = 0.1f;  // metres
    const auto& [hips, left, right] = footing;
    const float upright = Uprightness(hips);
    const bool lies = upright < 0.5f;
    // Who has been thrown may lie far from where he stood, and off the kerb.
    const float ground = hips.y < ground_.y ? hips.y - Thickness : ground_.y;
    const Vec3 below(hips.x, ground + 0.01f, hips.z);
    // Whoever lies may be any distance aside, but not deeper than a kerb below the known ground.
    // For all others that ground no longer holds once they are over a metre from it.
    if (lies ? hips.y < ground_.y - Kerb : Distance(below, ground_) > Aside) return;
    // The middle factor is smallest, 0.5, just where the shape changes between standing and lying,
    // which softens the jump. The last one fades the spot out over the final 20 m: 5 m before
    // Farthest it is 0.25, and beyond it the strength is negative and nothing is drawn.
    const float strength = darkness * std::max(upright, 1 - upright) * std::min((Farthest - distance_) / Fading, 1.0f);
    if (strength <= 0) return;
    InstanceDraft draft(list_, MeshNamed("GroundSpot"), MaterialNamed("GroundSpot"));
    draft.Paint({1, 1, 1, (lies ? DarkestOfBody : Darkest) * strength});
    if (lies) draft.AddAt(SpotOfBody(left, right, below));
    else if (FollowsTheFeet(hips)) draft.AddAt(SpotOfStride(left, right, below));
    else draft.AddAt(Placement::Of(below, Identity, Vec3(Radius * 1.15f)));
}

}  // namespace engine
