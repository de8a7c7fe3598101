/*
 * Shows particles without storing any: a particle is worked out anew for each moment from its
 * seed, its age and the place where its object was at its birth. Start opens a Run with a seed and
 * an end, and OnLateFrame adds marks to it that record how the object moved. CollectParticles goes
 * back over the births that may still be alive and lets ParticleOf compute each. A run outlives
 * its emission until its last particles are gone, so several runs can overlap, but only the latest
 * can emit.
 */
#include "engine/base/Random.h"
#include "engine/render/Effects.h"
#include "engine/render/meshes/Libraries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(ParticleEffect) {
    using E = ParticleEffect;
    field.Order(1000);  // after those that move its object
    field("duration", &E::duration).Range(0.01, 3600).Unit("s");
    field("looping", &E::looping);
    field("playOnEnable", &E::playOnEnable);
    field("burst", &E::burst).Range(0, E::MostParticles).Help("Particles at the beginning of each round");
    field("rate", &E::rate).Range(0, 10000).Unit("1/s");
    field("startLifetime", &E::startLifetime).Range(0, 600).Unit("s");
    field("startSize", &E::startSize).Range(0, 1000).Unit("m");
    field("startColor", &E::startColor);
    field("variety", &E::variety).Range(0, 1).Help("The share by which life, size and speed of a particle may be less");
    field("direction", &E::direction).Help("In the object");
    field("spread", &E::spread).Range(0, 180).Unit("degrees");
    field("radius", &E::radius).Range(0, 1000).Unit("m").Help("Around the object, in which particles are born");
    field("speed", &E::speed).Range(0, 1000).Unit("m/s");
    field("force", &E::force).Unit("m/s2").Help("In the world: gravity, lift, wind");
    field("drag", &E::drag).Range(0, 100).Unit("1/s");
    field("carry", &E::carry).Range(0, 1).Help("The share of its object's speed with which a particle is born; not in a burst");
    field("shape", &E::shape);
    field("growth", &E::growth).Range(0, 100).Help("The last size of a particle by its first");
    field("stretch", &E::stretch).Range(0, 10).Unit("s").Help("A particle is longer by the way that it goes in this time");
    field("endTint", &E::endTint).Help("The last colour of a particle by its first");
    field("fadeIn", &E::fadeIn).Range(0, 1).Help("The share of its life in which a particle appears");
    field("fadeOut", &E::fadeOut).Range(0, 1).Help("The share of its life in which a particle vanishes");
    field("glow", &E::glow).Range(0, 1);
    field("addsLight", &E::addsLight);
}

namespace {

constexpr double Instant = 1e-4;  // seconds: frame times do not add up exactly

// Evenly spread over a cone around z, whose half angle has that cosine.
Vec3 InCone(float cosine, RandomGenerator& random) {
    // Equal steps along the axis cover equal areas of a sphere, so an even random height spreads
    // directions evenly. A cosine of -1 covers the whole sphere.
    const float along = Lerp(1, cosine, random.NextFloat());
    // Rounding can make the difference slightly negative, and its root would be NaN.
    const float across = std::sqrt(std::max(1 - along * along, 0.0f)), turn = random.NextFloat(0, 2 * Pi);
    return {std::cos(turn) * across, std::sin(turn) * across, along};
}

// After some seconds of linear drag, a particle has gone Speed * its first velocity + Force * the force.
struct Flight {
    float Kept;  // of the first velocity
    float Speed, Force;
};
Flight FlightOf(float seconds, float drag) {
    // Below this the exact formulas would divide by almost nothing or by zero, so drag is ignored:
    // after 2 s the factors are 1, 2 and 2.
    if (drag * seconds < 0.01f) return {1, seconds, seconds * seconds / 2};
    const float kept = std::exp(-drag * seconds), speed = (1 - kept) / drag;
    // With a drag of 1 for 1 s, 0.37 of the velocity is kept, the way is 0.63 times the velocity,
    // and the force counts 0.37.
    return {kept, speed, (seconds - speed) / drag};
}

float Ramp(float share, float length) {
    // A length of 0 gives 1 at once, without a division, so a fade of 0 means none.
    const float t = share < length ? share / length : 1;
    return t * t * (3 - 2 * t);
}

// Events come every `interval` seconds from 0 on. Calls visit(number, time) for those from `from` to `to`, the latest
// first, and for `most` at most.
template <typename Visit>
void ForEvents(double interval, double from, double to, int most, const Visit& visit) {
    if (!(interval > 0)) return;
    // The limit keeps the quotient within what int64_t can hold. With an interval of 0.5, from 0.8
    // to 2.1, the last number is 4, and the visits are at 2.0, 1.5 and 1.0.
    const auto last = static_cast<int64_t>(std::floor(std::min(to / interval, 1e15)));
    for (int64_t number = last; number >= 0 && last - number < most; --number) {
        const double time = static_cast<double>(number) * interval;
        if (time < from) return;
        visit(static_cast<uint32_t>(number), time);
    }
}

}  // namespace

// What all particles of an effect share of their direction.
struct ParticleEffect::Nozzle {
    Placement Axes;  // in the object; z is the middle of the cone
    float Cosine;

    // The spread is the half angle of the cone: 90 degrees fills a half sphere, and 180 all
    // directions.
    Nozzle(const Vec3& direction, float spread) : Cosine(std::cos(spread * DegreesToRadians)) {
        Axes.Z = NormalizedSafe(direction);
        // A direction close to Up would make the cross product with Up almost zero, so Right takes
        // its place there.
        Axes.X = NormalizedSafe(Cross(std::abs(Axes.Z.y) < 0.9f ? Up : Right, Axes.Z));
        Axes.Y = Cross(Axes.Z, Axes.X);
    }
};

// A particle may be born just before End, so the run has to last one longest life more.
bool ParticleEffect::Run::IsOver(double now) const { return now + Instant >= End + static_cast<double>(LongestLife); }

ParticleEffect::Source ParticleEffect::Run::SourceAt(double time) const {
    // There must be at least one mark. A time outside the marks takes the nearest one.
    const auto after = std::ranges::lower_bound(Marks, time, {}, &Mark::Time);
    if (after == Marks.begin()) return after->Was;
    if (after == Marks.end()) return Marks.back().Was;
    const Mark& before = after[-1];
    Source source = after->Was;
    // Only the position is blended; the rest is that of the later mark. Between marks at 1.0 and
    // 1.1, a birth at 1.025 lies a quarter of the way along. The later time is always greater than
    // the earlier here, so the division is sound.
    source.Position =
        Lerp(before.Was.Position, source.Position, static_cast<float>((time - before.Time) / (after->Time - before.Time)));
    return source;
}

double ParticleEffect::Now() const { return GetStage().Time.Now().Elapsed; }

ParticleEffect::Source ParticleEffect::CurrentSource() const {
    const Placement place = Placement::Of(Owner());
    return {place.Position, Owner().Rotation(), place.LargestScale(), startLifetime, startSize, startColor};
}

bool ParticleEffect::Emits() const { return !runs_.empty() && Now() + Instant < runs_.back().End; }

// The first mark waits for the end of the frame: callers play an effect and then move it to its place.
void ParticleEffect::Start() {
    // An effect that still emits is not started twice. One that has stopped gets a new run beside
    // the old, whose particles live on.
    if (Emits() || !IsActiveAndEnabled()) return;
    const double now = Now();
    static PerStage<uint32_t> started;
    // Particle numbers are added to the seed, so the product moves the seeds of successive runs
    // far apart; seeds 1, 2, 3 would repeat nearly the same particles. A looping run has no end
    // until Stop gives it one.
    runs_.push_back({.Seed = ++*started * 0x9E3779B9u,
                     .Start = now,
                     .End = looping ? HUGE_VAL : now + static_cast<double>(duration),
                     .LongestLife = startLifetime});
}

void ParticleEffect::Play() {
    for (ParticleEffect* part : Owner().GetAllInChildren<ParticleEffect>()) part->Start();
}

void ParticleEffect::Stop() {
    for (ParticleEffect* part : Owner().GetAllInChildren<ParticleEffect>()) {
        // Only the births end here: particles in flight live out their time. Clear removes them at
        // once.
        if (part->Emits()) part->runs_.back().End = Now();
    }
}

void ParticleEffect::Clear() {
    for (ParticleEffect* part : Owner().GetAllInChildren<ParticleEffect>()) part->runs_.clear();
}

bool ParticleEffect::IsEmitting() const {
    return std::ranges::any_of(Owner().GetAllInChildren<ParticleEffect>(), &ParticleEffect::Emits);
}

bool ParticleEffect::IsPlaying() const {
    for (const ParticleEffect* part : Owner().GetAllInChildren<ParticleEffect>()) {
        for (const Run& run : part->runs_)
            if (!run.IsOver(Now())) return true;
    }
    return false;
}

float ParticleEffect::Duration() const { return LongestOf(&ParticleEffect::duration); }
float ParticleEffect::LongestLife() const { return LongestOf(&ParticleEffect::startLifetime); }

float ParticleEffect::LongestOf(float ParticleEffect::*seconds) const {
    float longest = 0;
    for (const ParticleEffect* part : Owner().GetAllInChildren<ParticleEffect>(/*includeInactive=*/true))
        longest = std::max(longest, part->*seconds);
    return longest;
}

void ParticleEffect::OnEnable() {
    if (playOnEnable) Start();
}

void ParticleEffect::OnDisable() { runs_.clear(); }

void ParticleEffect::OnLateFrame() {
    if (runs_.empty()) return;
    const double now = Now();
    std::erase_if(runs_, [now](const Run& run) { return run.IsOver(now); });
    for (Run& run : runs_) {
        std::vector<Mark>& marks = run.Marks;
        // A run that has a mark at or after its end needs no more, as nothing is born later. This
        // also prevents two marks at the same time, between which SourceAt could not blend.
        if (!marks.empty() && marks.back().Time >= std::min(now, run.End)) continue;
        const Source source = CurrentSource();
        // It only grows: particles born under a longer lifetime may still be alive after the
        // setting was lowered.
        run.LongestLife = std::max(run.LongestLife, source.Lifetime);
        // While nothing changes, two marks are enough.
        if (marks.size() >= 2 && marks.back().Was == source && marks.end()[-2].Was == source) marks.pop_back();
        marks.push_back({now, source});
        const auto needed = std::ranges::lower_bound(marks, now - static_cast<double>(run.LongestLife), {}, &Mark::Time);
        // The mark before the first needed one stays, because SourceAt blends from it. Old marks
        // go in batches: with 17 before the needed one, 16 are erased, so the vector is not
        // shifted in every frame.
        if (needed - marks.begin() > 16) marks.erase(marks.begin(), needed - 1);
    }
}

std::optional<ParticleEffect::Particle> ParticleEffect::ParticleOf(const Nozzle& nozzle, const Source& source, uint32_t seed,
                                                                   float age) const {
    // The seed fixes the whole sequence of draws, which makes a particle the same in every frame.
    // What is drawn, and in what order, must not depend on age, or its size and pattern would
    // flicker.
    RandomGenerator random = RandomGenerator::FromIndex(seed);
    // With a variety of 0.25, a value of 4 becomes something between 3 and 4.
    const auto varied = [&](float most) { return most * (1 - variety * random.NextFloat()); };
    const float share = age / varied(source.Lifetime);
    // Turned round so that NaN is rejected too, which a lifetime of 0 gives at age 0.
    if (!(share >= 0 && share < 1)) return std::nullopt;

    const Vec3 way = source.Rotation * nozzle.Axes.Along(InCone(nozzle.Cosine, random));
    const Vec3 velocity = way * varied(speed);
    const Vec3 born = radius > 0 ? InCone(/*cosine=*/-1, random) * (radius * std::sqrt(random.NextFloat())) : Zero;
    const Flight flight = FlightOf(age, drag);
    const Color& first = source.Tint;
    // The fade out runs backwards from death: at share 0.9 with a fadeOut of 0.2, half the opacity
    // is left.
    const float opacity = Ramp(share, fadeIn) * Ramp(1 - share, fadeOut);
    // Size follows share * (2 - share): halfway through its life, a particle with a growth of 3 is
    // already 2.5 times its first size.
    return Particle{.Position = source.Position + (born + velocity * flight.Speed + force * flight.Force) * source.Scale,
                    .Velocity = (velocity * flight.Kept + force * flight.Speed) * source.Scale,
                    .Smear = Zero,
                    .Size = varied(source.Size) * source.Scale * Lerp(1, growth, share * (2 - share)),  // quickly at first
                    .Tint = {first.R * Lerp(1, endTint.R, share), first.G * Lerp(1, endTint.G, share),
                             first.B * Lerp(1, endTint.B, share), first.A * Lerp(1, endTint.A, share) * opacity},
                    .Pattern = static_cast<int16_t>(random.NextUInt() >> 16)};
}

void ParticleEffect::CollectParticles(const Run& run, double now, std::vector<Particle>& particles) const {
    const Nozzle nozzle(direction, spread);
    // Births are counted in seconds from the start of the run. Before the first late frame there
    // are no marks, so the present place stands in.
    const auto sourceAt = [&](double born) { return run.Marks.empty() ? CurrentSource() : run.SourceAt(run.Start + born); };
    // Subtracted as doubles, and only the small result becomes a float, so that ages stay exact
    // when the clock is large.
    const auto ageOf = [&](double born) { return static_cast<float>(std::max(now - run.Start - born, 0.0)); };
    const auto add = [&](uint32_t number, double born) {
        const std::optional<Particle> particle = ParticleOf(nozzle, sourceAt(born), run.Seed + number, ageOf(born));
        if (particle) particles.push_back(*particle);
        return particle.has_value();
    };
    // Behind a fast car they would lie apart like beads, so each fills the gap to the one before.
    const auto addToStream = [&](uint32_t number, double born) {
        if (!add(number, born)) return;
        constexpr float Jump = 100;  // m/s: nothing drives as fast
        const Vec3 way = sourceAt(born).Position - sourceAt(born - 1 / static_cast<double>(rate)).Position;
        // The way between two births times the rate is the speed of the object. An object set 50 m
        // away within 0.1 s comes to 500 m/s, and no streak is drawn across the gap.
        if (way == Zero || Length(way) * rate > Jump) return;
        Particle& particle = particles.back();
        particle.Smear = way * (1 - carry);
        // At 20 m/s with a rate of 10 and a carry of 0.25, births lie 2 m apart. The particle
        // starts with 5 m/s from its object, which drag then slows, its smear is 1.5 m, and it
        // moves back 0.75 m to lie in the middle of the gap.
        particle.Position += way * (rate * carry * FlightOf(ageOf(born), drag).Speed) - particle.Smear / 2.0f;
    };
    const double from = now - run.Start - static_cast<double>(run.LongestLife);
    // A birth exactly at the end is left out: a run of one duration would otherwise burst a second
    // time as it closes. The lower limit of 0 keeps the first burst even if the run is stopped at
    // once.
    const double to = std::max(std::min(now, run.End - Instant) - run.Start, 0.0);
    if (rate > 0) ForEvents(1 / static_cast<double>(rate), from, to, MostParticles, addToStream);
    if (burst <= 0) return;
    const int count = std::min(burst, MostParticles);
    ForEvents(static_cast<double>(duration), from, to, MostParticles / count, [&](uint32_t round, double born) {
        // Inverted, burst numbers count down from the top of the range while the stream counts up
        // from 0, so the two do not share seeds.
        for (int i = 0; i < count; ++i) add(~(round * MostParticles + static_cast<uint32_t>(i)), born);
    });
}

void ParticleEffect::CollectParticles(double now, std::vector<Particle>& particles) const {
    for (const Run& run : runs_) CollectParticles(run, now, particles);
}

std::optional<MeshBounds> ParticleEffect::Bounds(double now) const {
    Vec3 low(INFINITY), high(-INFINITY);
    for (const Run& run : runs_) {
        if (run.IsOver(now)) continue;
        const Flight flight = FlightOf(run.LongestLife, drag);
        // The worst case: full speed and the whole force in one direction for the longest life,
        // and on top the length that stretch adds at the highest velocity.
        const float way = radius + speed * (flight.Speed + stretch) + Length(force) * (flight.Force + flight.Speed * stretch);
        const auto include = [&](const Source& source) {
            // A particle that shrinks is largest at birth, hence at least 1.
            const float reach = (way + source.Size * std::max(growth, 1.0f)) * source.Scale;
            low = glm::min(low, source.Position - reach);
            high = glm::max(high, source.Position + reach);
        };
        if (run.Marks.empty()) include(CurrentSource());
        for (const Mark& mark : run.Marks) include(mark.Was);
    }
    // If no run is left, low is still above high, and there are no bounds.
    if (!(low.x <= high.x)) return std::nullopt;
    return MeshBounds{(low + high) / 2.0f, Distance(low, high) / 2, high - low};
}

}  // namespace engine
