#include "game/property/Support.h"

namespace game {

namespace {

bool IsFurniture(const BuiltBox& thing) { return thing.Type == PlaceableSO::Type::Object; }

// A wall has a sill below, which is as thick as the floor that may be missing there.
float LowestOf(const BuiltBox& thing) {
    return thing.Bounds.Min.y - (thing.Type == PlaceableSO::Type::Wall ? PlaceableSO::Thickness : 0);
}

// They hold each other along an edge. Where only their corners meet, one of them would hang in the air beside the other.
bool Hold(const BuiltBox& one, const BuiltBox& other) {
    constexpr float Gap = 0.02f, ShortestEdge = 1;  // m
    const auto reach = [](const BuiltBox& thing) {
        const SolidBounds& own = thing.Bounds;
        return SolidBounds{Vec3(own.Min.x, LowestOf(thing), own.Min.z) - Gap, own.Max + Gap};
    };
    const bool isOneBelow = one.Bounds.Min.y < other.Bounds.Min.y;
    const BuiltBox &lower = isOneBelow ? one : other, &upper = isOneBelow ? other : one;
    // What is as low as a railing has neighbours, but nothing on top.
    const SolidBounds a = reach(one), b = reach(other);
    const Vec3 shared = glm::min(a.Max, b.Max) - glm::max(a.Min, b.Min);
    return (lower.CarriesMore || upper.Bounds.Min.y < lower.Bounds.Max.y - Gap) && a.Touches(b) &&
           std::max(shared.x, shared.z) > ShortestEdge;
}

}  // namespace

std::array<Vec3, 4> FeetOf(const SolidBounds& furniture) {
    constexpr float Inwards = 0.05f;  // m
    const Vec3 low = furniture.Min + Vec3(Inwards, 0, Inwards), high = furniture.Max - Vec3(Inwards, 0, Inwards);
    return {low, {high.x, low.y, low.z}, {low.x, low.y, high.z}, {high.x, low.y, high.z}};
}

std::vector<bool> Floating(std::span<const BuiltBox> built) {
    std::vector<bool> floats(built.size(), true);
    std::vector<size_t> reached, others;
    for (size_t i = 0; i < built.size(); ++i) {
        if (!IsFurniture(built[i])) (LowestOf(built[i]) < Unevenness ? reached : others).push_back(i);
    }
    for (size_t next = 0; next < reached.size(); ++next) {
        const BuiltBox& holder = built[reached[next]];
        const auto held = std::ranges::partition(others, [&](size_t i) { return !Hold(holder, built[i]); });
        reached.insert(reached.end(), held.begin(), held.end());
        others.erase(held.begin(), held.end());
    }
    for (const size_t i : reached) floats[i] = false;
    const auto isFirm = [&](const Vec3& foot) {
        const SolidBounds around{foot - Unevenness, foot + Unevenness};
        return foot.y < Unevenness || std::ranges::any_of(reached, [&](size_t i) {
                   return built[i].Type == PlaceableSO::Type::Floor && built[i].Bounds.Touches(around);
               });
    };
    for (size_t i = 0; i < built.size(); ++i) {
        if (IsFurniture(built[i])) floats[i] = !std::ranges::all_of(FeetOf(built[i].Bounds), isFirm);
    }
    return floats;
}

}  // namespace game
