#pragma once

#include "engine/render/MeshList.h"
#include "engine/scene/Component.h"

#include <vector>

// Smoke, sparks, trails and lamps. They are only seen: nothing in the game depends on them.
namespace engine {

// Emits soft particles from its object; what it has emitted stays behind. Effects on the objects below belong to it: they
// play and stop with it, and count for its times.
//
// Nothing is simulated. Where a particle is follows from its number and the time, so an effect that nobody sees costs only
// a note of where it was, and looks the same whenever it comes into view.
class ParticleEffect final : public Component {
public:
    static constexpr int MostParticles = 2000;  // at a time, of one effect; the oldest are left out

    float duration = 1;  // seconds for which it emits
    bool looping = false;
    bool playOnEnable = true;
    int burst = 0;    // particles at the beginning of each round
    float rate = 10;  // particles a second

    // Of new particles; these three may change while it plays.
    float startLifetime = 1;  // seconds, at most
    float startSize = 1;      // metres across, at most
    Color startColor{1, 1, 1, 1};
    float variety = 0.3f;  // the share by which life, size and speed of a particle may be less

    Vec3 direction = Up;  // in the object
    float spread = 15;    // degrees to each side; 180 is all around
    float radius = 0;     // metres around the object in which particles are born
    float speed = 1;
    Vec3 force{0, 0, 0};  // metres a second squared, in the world: gravity, lift, wind
    float drag = 0;       // a particle slows down at this rate, per second
    float carry = 0;      // the share of its object's speed with which a particle of the stream is born

    SpriteShape shape = SpriteShape::Puff;
    float growth = 1;           // its last size by its first
    float stretch = 0;          // seconds: it is longer by the way that it goes in this time
    Color endTint{1, 1, 1, 1};  // its last colour by its first
    float fadeIn = 0.1f;        // the shares of its life in which it appears
    float fadeOut = 0.5f;       // and vanishes
    float glow = 0;             // at 1 it shines by itself
    bool addsLight = false;

    void Play();   // from the beginning, unless it still emits
    void Stop();   // no new particles; those there are live on
    void Clear();  // stops, and all particles vanish
    bool IsEmitting() const;
    bool IsFire() const { return looping && glow > 0 && IsEmitting(); }  // sparks and flashes are over at once
    bool IsPlaying() const;                                              // it emits, or particles may still live
    float Duration() const;
    float LongestLife() const;

    // The particles of this component alone.
    struct Particle {
        Vec3 Position, Velocity;
        Vec3 Smear;  // from the particle before it, which a moving effect has left behind
        float Size;
        Color Tint;
        int16_t Pattern;
    };
    void CollectParticles(double now, std::vector<Particle>& particles) const;
    std::optional<MeshBounds> Bounds(double now) const;  // that hold them all; none while it does not play

    void OnEnable() override;
    void OnDisable() override;
    void OnLateFrame() override;

private:
    // What particles take from the effect when they are born.
    struct Source {
        Vec3 Position;
        Quat Rotation;
        float Scale, Lifetime, Size;
        Color Tint;
        friend bool operator==(const Source&, const Source&) = default;
    };
    struct Mark {
        double Time;
        Source Was;
    };
    // From one Play to its last particle.
    struct Run {
        uint32_t Seed;
        double Start, End;  // of emitting
        float LongestLife;
        std::vector<Mark> Marks;  // as far back as particles live

        bool IsOver(double now) const;
        Source SourceAt(double time) const;
    };

    struct Nozzle;

    Source CurrentSource() const;
    void CollectParticles(const Run& run, double now, std::vector<Particle>& particles) const;
    std::optional<Particle> ParticleOf(const Nozzle& nozzle, const Source& source, uint32_t seed, float age) const;
    float LongestOf(float ParticleEffect::*seconds) const;
    bool Emits() const;
    void Start();
    double Now() const;

    std::vector<Run> runs_;
};

// A fading ribbon along the way that its object has gone. It is forgotten when the object is switched off.
class Trail final : public Component {
public:
    float time = 0.3f;  // seconds after which a point has vanished
    float width = 0.1f, endWidth = 0;
    Color color{1, 1, 1, 1}, endColor{1, 1, 1, 0};
    float glow = 1;
    bool addsLight = false;

    void Clear() { points_.clear(); }  // after a jump
    void AddTo(MeshList& list, double now) const;

    void OnDisable() override { Clear(); }
    void OnLateFrame() override;

private:
    struct Point {
        Vec3 Position;
        double Time;
    };
    std::vector<Point> points_;  // the oldest first
};

// Lights what is around its object, without shadows. Of all lamps in view the nearest few shine.
class PointLamp final : public Component {
public:
    Color color{1, 1, 1, 1};
    float range = 10;  // metres
    float intensity = 1;
};

}  // namespace engine
