/*
 * Turns mouse motion and the right stick into degrees, scaled by the player's settings. The mouse
 * gives a whole frame's turn, the stick a speed, so only the latter is multiplied by seconds.
 */
#include "engine/input/Look.h"

#include "engine/input/Input.h"
#include "engine/storage/PlayerSettings.h"

#include <glm/geometric.hpp>

namespace engine {

static Vec2 AsPlayerLikes(Vec2 turn, const RealSetting& speed) {
    const float share = speed.Get() / speed.Otherwise;
    return turn * Vec2(share, PlayerSettings::InvertLook.Get() ? -share : share);
}

Vec2 LookMotion(const Input& input) {
    constexpr float DegreesAPixel = 0.1f;  // at the usual speed
    return AsPlayerLikes(input.MouseMotion() * DegreesAPixel, PlayerSettings::LookSensitivity);
}

Vec2 StickLook(const Input& input) {
    constexpr float Fastest = 220;  // degrees a second
    const Vec2 stick = WithDeadZone(input.Stick(PadStick::Right));
    // The length counts twice: half a tilt gives 0.5 * 0.5 * 220 = 55 degrees a second.
    return AsPlayerLikes(stick * (glm::length(stick) * Fastest), PlayerSettings::StickSensitivity);
}

Vec2 LookTurn(const Input& input, float seconds) { return LookMotion(input) + StickLook(input) * seconds; }

}  // namespace engine
