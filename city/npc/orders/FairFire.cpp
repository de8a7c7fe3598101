#include "city/npc/FairFire.h"

namespace city {

// Not at the border of the screen, nor below the player's feet or behind the list of keys: he looks elsewhere.
static bool IsWellSeen(const Camera& view, const Vec3& place) {
    constexpr float Border = 0.06f, Feet = 0.27f, KeysTop = 0.38f, KeysRight = 0.22f;
    const Vec3 seen = view.ToViewport(place + Up);
    const float bottom = seen.x < KeysRight ? KeysTop : Feet;
    return seen.z > 0 && std::min(seen.x, 1 - seen.x) > Border && seen.y > bottom && seen.y < 1 - Border;
}

bool IsTurnOf(int who, double now, double seconds) {
    constexpr double Period = 4, BetweenThem = 1.3;  // seconds
    return std::fmod(now + BetweenThem * who, Period) < seconds;
}

Vec3 SweepOver(const Vec3& from, const Vec3& target, float degrees, double now, int who) {
    constexpr double Pace = 4, BetweenThem = 2;  // radians a second, radians
    return from + AngleAxis(degrees * static_cast<float>(std::sin(Pace * now + BetweenThem * who)), Up) * (target - from);
}

bool IsFairFire(const Camera& view, const Vec3& shooter, double now, int who) {
    return IsWellSeen(view, shooter) || IsTurnOf(who, now);
}

}  // namespace city
