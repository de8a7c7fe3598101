/*
 * Puts particle effects, trails and lamps into the list of what is drawn. Effects that hang on one
 * another are gathered by their head into one Cloud, which sorts their sprites together and adds
 * them as one group. Threads may do this at the same time, so the lookups here only read the
 * scene, and each thread has a Cloud of its own. Trails add themselves, and lamps become plain
 * light entries.
 */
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

// X spans only the foot of the quad and Z only its tip, so a placement can give the two ends
// different widths. Particles pass the same vector for both; trails use this to taper.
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
    constexpr float Overlap = 1.6f;  // their ends are thin
    // The part of the way that points at the eye is taken out, so a particle that flies straight
    // at the camera is not lengthened.
    const Vec3 drawn = particle.Velocity * stretch + particle.Smear * Overlap, way = drawn - toEye * Dot(drawn, toEye);
    const float length = Length(way);
    // With no visible way there is nothing to divide by, so the sprite stands upright in the
    // picture.
    const Vec3 up = length > 1e-4f ? way / length : eyes.Rotation * Up;
    const Vec3 right = length > 1e-4f ? Cross(toEye, up) : eyes.Rotation * Right;
    // Size 1 and length 2 give a sprite 3 m long that begins 1.5 m behind the position, so its
    // middle stays on the particle.
    return {right * half, up * (2 * half + length), right * half, particle.Position - up * (half + length / 2)};
}

// Unlike the lookups of SceneObject, this writes nothing: threads may ask.
const ParticleEffect* AsShownEffect(const Component& component) {
    // The exact type is compared, which makes the static_cast below valid.
    const bool isEffect = &component.Type() == &TypeInfo::Of<ParticleEffect>();
    return isEffect && IsShown(component) ? static_cast<const ParticleEffect*>(&component) : nullptr;
}

// The effect that draws this one: the first on the highest object that has one.
const ParticleEffect& HeadOf(const ParticleEffect& effect) {
    // The walk goes on to the root even past objects without an effect, and each find replaces the
    // one before, so the highest wins. Of two effects on one object the first is the head, and the
    // other is drawn by it.
    const ParticleEffect* head = &effect;
    for (const SceneObject* object = &effect.Owner(); object; object = object->Parent()) {
        const auto found =
            std::ranges::find_if(object->Components(), [](auto* component) { return AsShownEffect(*component); });
        if (found != object->Components().end()) head = AsShownEffect(**found);
    }
    return *head;
}

// The bounds of a moving effect take long to work out, so they are asked last.
bool MayBeSeen(const MeshList& list, const ParticleEffect& effect, double now) {
    if (list.Sees(effect.Owner().Position(), 0)) return true;
    const std::optional<MeshBounds> bounds = effect.Bounds(now);
    return bounds && list.Sees(bounds->Center, bounds->Radius);
}

// The particles of an effect and of those below it, sorted together: the fire of an explosion is inside its smoke.
class Cloud {
public:
    void AddTo(MeshList& list, const ParticleEffect& head, double now) {
        sprites_.clear();
        order_.clear();
        sum_ = Zero;
        CollectBelow(list, head.Owner(), now);
        if (order_.empty()) return;
        std::ranges::sort(order_);
        sorted_.clear();
        // Only the small pairs were sorted; the sprites are copied once, in their final order.
        for (const auto& [distance, index] : order_) sorted_.push_back(sprites_[index]);
        list.AddSprites(sorted_, sum_ / static_cast<float>(sorted_.size()));
    }

private:
    void CollectBelow(const MeshList& list, const SceneObject& object, double now) {
        for (const Component* component : object.Components()) {
            if (const ParticleEffect* effect = AsShownEffect(*component); effect && list.Shows(object.Layer()))
                Collect(list, *effect, now);
        }
        // Children are visited even if this object shows nothing itself, since each effect is
        // tested on its own, with the layer of its own object.
        for (const SceneObject* child : object.Children()) CollectBelow(list, *child, now);
    }

    void Collect(const MeshList& list, const ParticleEffect& effect, double now) {
        if (!MayBeSeen(list, effect, now)) return;
        particles_.clear();
        effect.CollectParticles(now, particles_);
        for (const ParticleEffect::Particle& particle : particles_) {
            const float distance = DistanceSquared(particle.Position, list.Eyes().Position);
            // Written so that NaN fails too: it would upset the sorting and spoil the sum for the
            // whole cloud.
            if (!(distance < INFINITY)) continue;
            // Negated, so that an ascending sort puts the farthest first: 5 m gives -25 and comes
            // before 3 m with -9. The index is that of the sprite added below, so this must stay
            // ahead of emplace_back.
            order_.emplace_back(-distance, sprites_.size());
            sum_ += particle.Position;
            Color tint = particle.Tint;
            tint.A *= 1 - list.ThinnessOfPuff(particle.Position, particle.Size / 2);
            DrawnInstance& sprite = sprites_.emplace_back(SpriteOf(effect.shape, tint, effect.glow, effect.addsLight));
            sprite.Place = PlaceOf(particle, effect.stretch, list.Eyes());
            sprite.WheelTurn = particle.Pattern;
        }
    }

    std::vector<ParticleEffect::Particle> particles_;
    std::vector<DrawnInstance> sprites_, sorted_;
    std::vector<std::pair<float, uint32_t>> order_;  // the farthest first
    Vec3 sum_ = Zero;                                // of the positions
};

class Effects : public SceneDrawer {
    void AddTo(MeshList& list, const DrawnScene& scene) override {
        const double now = scene.Objects.Time.Now().Elapsed;
        // No list is passed here because CollectBelow tests the layers: a head on a hidden layer
        // must still gather the effects below it.
        ForShown<ParticleEffect>(/*grain=*/4, [&](const ParticleEffect& effect) {
            // Kept between effects, so its vectors need no new memory each time; AddTo empties
            // them before use.
            thread_local Cloud cloud;
            if (&HeadOf(effect) == &effect) cloud.AddTo(list, effect, now);
        });
        ForShown<Trail>(list, /*grain=*/32, [&](const Trail& trail) { trail.AddTo(list, now); });
        ForShown<PointLamp>(list, /*grain=*/256, [&](const PointLamp& lamp) {
            list.AddLamp(
                {lamp.Owner().Position(), lamp.range, Vec3(lamp.color.R, lamp.color.G, lamp.color.B) * lamp.intensity});
        });
    }
};
SCENE_DRAWER(Effects);

}  // namespace

}  // namespace engine
