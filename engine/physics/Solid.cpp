#include "engine/physics/Solid.h"

#include <glm/ext/quaternion_double.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>

namespace engine {

namespace {

// Positions come in floats; a city is too large to work with their differences in floats, too.
using Exact = glm::dvec3;

constexpr double Touching = 1e-7;

// A probe as a solid sees it: from its centre, along its own axes.
struct Segment {
    Exact Start, Way;
};

struct Frame {
    Exact Center;
    glm::dquat Rotation;

    explicit Frame(const Solid& solid) : Center(solid.Center), Rotation(glm::normalize(glm::dquat(solid.Rotation))) {}
    Exact In(const Exact& way) const { return glm::conjugate(Rotation) * way; }
    Exact Out(const Exact& way) const { return Rotation * way; }
    Segment In(const Probe& probe) const { return {In(Exact(probe.End1) - Center), In(Exact(probe.End2) - Exact(probe.End1))}; }
};

// From the nearest point of a box to a point; zero inside.
Exact Gap(const Exact& half, const Exact& point) { return point - glm::clamp(point, -half, half); }

// The point of a segment that is nearest to a box.
Exact NearestPoint(const Exact& half, const Segment& segment) {
    if (segment.Way == Exact(0)) return segment.Start;
    const auto at = [&](double along) { return segment.Start + segment.Way * along; };
    // How fast the gap widens along the segment. This never falls, and is straight between the places where the segment
    // passes the plane of a side.
    const auto slope = [&](double along) { return glm::dot(Gap(half, at(along)), segment.Way); };

    double low = 0, high = 1, lowSlope = slope(0), highSlope = slope(1);
    if (lowSlope >= 0) return at(0);
    if (highSlope <= 0) return at(1);
    for (int axis = 0; axis < 3; ++axis) {
        if (segment.Way[axis] == 0) continue;
        for (const double side : {-half[axis], half[axis]}) {
            const double bend = (side - segment.Start[axis]) / segment.Way[axis];
            if (bend <= low || bend >= high) continue;
            const double bendSlope = slope(bend);
            (bendSlope < 0 ? low : high) = bend;
            (bendSlope < 0 ? lowSlope : highSlope) = bendSlope;
        }
    }
    return at(low + (high - low) * lowSlope / (lowSlope - highSlope));
}

}  // namespace

SolidBounds Solid::GetBounds() const {
    const glm::mat3 axes = glm::mat3_cast(Rotation);
    Vec3 reach(Radius + 0.01f);  // and some room for rounding
    for (int i = 0; i < 3; ++i) reach += glm::abs(axes[i]) * Half[i];
    return {Center - reach, Center + reach};
}

bool Overlap(const Solid& solid, const Probe& probe) {
    const Exact half(solid.Half);
    const Exact gap = Gap(half, NearestPoint(half, Frame(solid).In(probe)));
    const double reach = static_cast<double>(solid.Radius) + probe.Radius;
    return glm::dot(gap, gap) <= reach * reach;
}

std::optional<Contact> Sweep(const Solid& solid, const Probe& probe, const Vec3& direction, float length) {
    if (direction == Zero) return std::nullopt;
    const Frame frame(solid);
    const Exact half(solid.Half), way = frame.In(glm::normalize(Exact(direction)));
    const Segment start = frame.In(probe);
    const double reach = static_cast<double>(solid.Radius) + probe.Radius;

    // The distance between two convex shapes, one of which moves along a line, is a convex function of the way it went.
    // So going on by what the present speed of approach asks for never goes too far, and arrives within a few steps.
    double went = 0;
    Exact normal = -way;
    for (int step = 0; step < 64; ++step) {
        const Exact point = NearestPoint(half, {start.Start + way * went, start.Way});
        const Exact gap = Gap(half, point);
        const double distance = glm::length(gap);
        if (step > 0 && distance > 0) normal = gap / distance;
        if (distance <= reach + Touching) {
            // On the surface, or where the probe's line is when that lies inside.
            const Exact onSolid = point - gap + (distance > solid.Radius ? gap * (solid.Radius / distance) : gap);
            return Contact{Vec3(frame.Center + frame.Out(onSolid)), Vec3(frame.Out(normal)), static_cast<float>(went)};
        }
        const double approach = -glm::dot(gap, way) / distance;
        if (approach <= 0) return std::nullopt;
        went += (distance - reach) / approach;
        if (static_cast<float>(went) > length) return std::nullopt;
    }
    return std::nullopt;  // it passes by within a hair
}

}  // namespace engine
