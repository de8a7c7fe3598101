#include "game/fright/Flight.h"

#include "engine/base/Segments.h"
#include "engine/navigation/Navigation.h"
#include "engine/scene/SceneObject.h"

namespace game {

// Shots come from about the same spot, and are one danger. Who runs from a gun minds nobody who falls.
bool Flight::Notice(const Vec3& danger, float reach) {
    constexpr float SamePlace = 5;  // metres
    constexpr size_t Most = 4;
    const auto isKnown = [&](const Danger& each) { return reach < each.Reach || Distance(each.Place, danger) < SamePlace; };
    if (std::ranges::any_of(dangers_, isKnown)) return false;
    std::erase_if(dangers_, [&](const Danger& each) { return each.Reach < reach; });
    if (dangers_.size() == Most) dangers_.erase(dangers_.begin());
    dangers_.push_back({danger, reach});
    return true;
}

float Flight::ClearanceOf(const Vec3& from, const Vec3& to) const {
    float least = INFINITY;
    for (const Danger& danger : dangers_) least = std::min(least, DistanceToSegment(danger.Place, from, to));
    return least;
}

// Straight away from the danger, or as near to that as there is a way that doesn't lead past it.
Vec3 Flight::FindWayOut(const SceneObject& who) const {
    constexpr float Run = 25, Reach = 6, Nearer = 1;  // metres
    const Vec3 place = who.Position();
    if (dangers_.empty()) return place;
    const Vec3 away = Normalized(Flat(place - dangers_.back().Place)), ahead = away == Zero ? who.Forward() : away;
    const float clearance = ClearanceOf(place, place);
    Vec3 best = place;
    float furthest = clearance;
    for (const float turn : {0.0f, 35.0f, -35.0f, 70.0f, -70.0f, 105.0f, -105.0f}) {
        const NavFilter ground{.WorldOf = &who};
        const std::optional<Vec3> end = Navigation::NearestPoint(place + AngleAxis(turn, Up) * ahead * Run, Reach, ground);
        if (!end) continue;
        Vec3 corner = place;
        float least = INFINITY;
        const NavPath path = Navigation::Plan(place, *end, ground);
        for (const Vec3& next : path.Corners) least = std::min(least, ClearanceOf(std::exchange(corner, next), next));
        const float there = ClearanceOf(corner, corner);
        if (least < clearance - Nearer || there <= furthest) continue;
        best = corner;
        furthest = there;
        if (there > clearance + Run / 2) break;
    }
    return best;
}

}  // namespace game
