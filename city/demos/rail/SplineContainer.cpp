/*
 * Turns the knots into a closed curve, sampled about once a metre, and answers each question about
 * places from that table. Samples() builds it on demand and keeps it until the knots' world
 * positions change, so a reference to it must not be held across a change. Each sample knows its
 * metres from the start, which lets Evaluate go from a share of the length to a position, and
 * Nearest the other way.
 */
#include "city/demos/rail/SplineContainer.h"

#include "engine/scene/Describe.h"

#include <cmath>

namespace city {

COMPONENT(SplineContainer) {
    field("knots", &SplineContainer::knots).Unit("m").Help("That it leads through, and back to the first");
}

namespace {

// Centripetal Catmull-Rom, after Barry and Goldman: it neither loops nor overshoots where knots lie unevenly. From b to c.
Vec3 Between(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d, float share) {
    const auto next = [](float from, const Vec3& p, const Vec3& q) {
        // The root of the distance spaces the parameters: knots 4 m apart lie 2 apart. The lower
        // limit keeps the interval above 0 where two knots coincide, as mix divides by it.
        return from + std::sqrt(std::max(Distance(p, q), 1e-4f));
    };
    const float t0 = 0, t1 = next(t0, a, b), t2 = next(t1, b, c), t3 = next(t2, c, d), t = Lerp(t1, t2, share);
    const auto mix = [t](const Vec3& p, float from, const Vec3& q, float to) { return Lerp(p, q, (t - from) / (to - from)); };
    // As t lies between t1 and t2, the share for ab is 1 or more and that for cd 0 or less. This
    // needs a Lerp that does not clamp.
    const Vec3 ab = mix(a, t0, b, t1), bc = mix(b, t1, c, t2), cd = mix(c, t2, d, t3);
    return mix(mix(ab, t0, bc, t2), t1, mix(bc, t1, cd, t3), t2);
}

}  // namespace

const std::vector<SplineContainer::Sample>& SplineContainer::Samples() const {
    constexpr float Step = 1;  // metres
    std::vector<Vec3> through;
    for (const Vec3& knot : knots) through.push_back(Owner().ToWorld(knot));
    // Compared in the world, so moving or turning the object renews the samples as well as editing
    // a knot does.
    if (through == through_) return samples_;
    through_ = through;
    samples_.clear();
    const size_t count = through.size();
    const auto add = [&](const Vec3& point) {
        const double at =
            samples_.empty() ? 0 : samples_.back().At + static_cast<double>(Distance(samples_.back().Position, point));
        samples_.push_back({point, at});
    };
    // Piece i runs from b to c, with a and d shaping its ends. The remainders close the ring: with
    // 4 knots, piece 0 uses knots 3, 0, 1 and 2.
    for (size_t i = 0; i < count; ++i) {
        const Vec3 &a = through[(i + count - 1) % count], &b = through[i], &c = through[(i + 1) % count],
                   &d = through[(i + 2) % count];
        const int steps = std::max(1, static_cast<int>(std::ceil(Distance(b, c) / Step)));
        // The end of a piece is left to the next one, which starts there. For 2.5 m there are 3
        // steps, at shares 0, 1/3 and 2/3.
        for (int step = 0; step < steps; ++step) add(Between(a, b, c, d, static_cast<float>(step) / static_cast<float>(steps)));
    }
    // Adds the last stretch, so that the final At is the length of the whole round.
    if (count > 0) add(through.front());
    return samples_;
}

float SplineContainer::Length() const { return Samples().empty() ? 0 : static_cast<float>(Samples().back().At); }

SplineContainer::Point SplineContainer::Evaluate(double place) const {
    const std::vector<Sample>& samples = Samples();
    if (samples.size() < 2) return {Owner().Position(), Owner().Forward()};
    // Wraps both ways: 1.25 becomes 0.25, and -0.25 becomes 0.75.
    const double at = (place - std::floor(place)) * samples.back().At;
    const auto next = std::ranges::upper_bound(samples, at, {}, &Sample::At);
    // The first sample beyond the place, held within 1 and the last index so that there is one on
    // either side even at the very end.
    const auto to = std::clamp<ptrdiff_t>(next - samples.begin(), 1, std::ssize(samples) - 1), last = std::ssize(samples) - 1;
    const Sample &before = samples[to - 1], &after = samples[to];
    const auto share = static_cast<float>((at - before.At) / std::max(after.At - before.At, 1e-9));
    // The direction turns evenly from one sample to the next.
    const auto direction = [&](ptrdiff_t i) {
        // The first and last samples are the same point, so at the seam the neighbours are sample
        // 1 and the last but one. Otherwise the tangent would jump there.
        return samples[i == last ? 1 : i + 1].Position - samples[i == 0 ? last - 1 : i - 1].Position;
    };
    return {Lerp(before.Position, after.Position, share), Normalized(Lerp(direction(to - 1), direction(to), share))};
}

double SplineContainer::Nearest(const Vec3& point) const {
    const std::vector<Sample>& samples = Samples();
    double nearest = 0;
    float least = INFINITY;
    for (size_t i = 1; i < samples.size(); ++i) {
        const Vec3 &from = samples[i - 1].Position, way = samples[i].Position - from;
        // The foot of the perpendicular on this straight piece, held between its ends. The lower
        // limit avoids a division by 0 for a piece without length.
        const float share = std::clamp(Dot(point - from, way) / std::max(LengthSquared(way), 1e-9f), 0.0f, 1.0f);
        const float distance = DistanceSquared(from + way * share, point);
        if (distance >= least) continue;
        least = distance;
        nearest = (samples[i - 1].At + static_cast<double>(share) * (samples[i].At - samples[i - 1].At)) / samples.back().At;
    }
    return nearest;
}

double SplineContainer::AtDistance(double place, float metres) const {
    // At place 0.02 on 200 m, -10 m gives -0.03, which wraps to 0.97.
    const double there = place + static_cast<double>(metres / Length());
    return there - std::floor(there);
}

}  // namespace city
