#include "engine/render/Effects.h"
#include "engine/render/SceneView.h"
#include "engine/render/effects/Sprites.h"
#include "engine/render/lists/DrawnComponents.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(PointLamp) {
    field("color", &PointLamp::color);
    field("range", &PointLamp::range).Range(0, 1000).Unit("m");
    field("intensity", &PointLamp::intensity).Range(0, 100);
}

namespace {

Mesh Sprite() {
    MeshBuilder build;
    build.Quad({-1, 0, 0}, {0, 1, -1}, {0, 1, 1}, {1, 0, 0});
    return build.Take();
}
MESH("Sprite", Sprite);

// It faces the eye, and is long in the direction in which it flies.
Placement PlaceOf(const ParticleEffect::Particle& particle, float stretch, const Camera& eyes) {
    const Vec3 toEye = TowardsEye(eyes, particle.Position);
    const float half = particle.Size / 2;
    const Vec3 way = (particle.Velocity - toEye * Dot(particle.Velocity, toEye)) * stretch;
    const float length = Length(way);
    const Vec3 up = length > 1e-4f ? way / length : eyes.Rotation * Up;
    const Vec3 right = length > 1e-4f ? Cross(toEye, up) : eyes.Rotation * Right;
    // It stands on the near side of its ball, where the ground and the car below it cut off less.
    const Vec3 center = particle.Position + toEye * (half * 0.6f);
    return {right * half, up * (2 * half + length), right * half, center - up * (half + length / 2)};
}

void AddParticles(MeshList& list, const ParticleEffect& effect, double now) {
    const std::optional<MeshBounds> bounds = effect.Bounds(now);
    if (!bounds || !list.Sees(bounds->Center, bounds->Radius)) return;
    thread_local std::vector<ParticleEffect::Particle> particles;
    thread_local std::vector<std::pair<float, uint32_t>> order;
    thread_local std::vector<DrawnInstance> sprites;
    particles.clear();
    order.clear();
    sprites.clear();

    effect.CollectParticles(now, particles);
    for (uint32_t i = 0; i < particles.size(); ++i) {
        const float distance = DistanceSquared(particles[i].Position, list.Eyes().Position);
        if (distance < INFINITY) order.emplace_back(-distance, i);
    }
    std::ranges::sort(order);
    for (const auto& [distance, index] : order) {
        const ParticleEffect::Particle& particle = particles[index];
        DrawnInstance& sprite = sprites.emplace_back(SpriteOf(effect.shape, particle.Tint, effect.glow, effect.addsLight));
        sprite.Place = PlaceOf(particle, effect.stretch, list.Eyes());
        sprite.WheelTurn = particle.Pattern;
    }
    list.AddSprites(sprites, bounds->Center);
}

class Effects : public SceneDrawer {
    void AddTo(MeshList& list, const DrawnScene& scene) override {
        const double now = scene.Objects.Time.Now().Elapsed;
        ForShown<ParticleEffect>(list, 4, [&](const ParticleEffect& effect) { AddParticles(list, effect, now); });
        ForShown<Trail>(list, 32, [&](const Trail& trail) { trail.AddTo(list, now); });
        ForShown<PointLamp>(list, 256, [&](const PointLamp& lamp) {
            list.AddLamp(
                {lamp.Owner().Position(), lamp.range, Vec3(lamp.color.R, lamp.color.G, lamp.color.B) * lamp.intensity});
        });
    }
};
SCENE_DRAWER(Effects);

}  // namespace

}  // namespace engine
