#include "engine/input/Look.h"

#include "engine/input/Input.h"
#include "engine/storage/PlayerSettings.h"

namespace engine {

Vec2 LookMotion(const Input& input) {
    constexpr RealSetting Sensitivity = PlayerSettings::LookSensitivity;
    constexpr float DegreesAPixel = 0.1f;  // at the usual speed
    const float speed = DegreesAPixel * Sensitivity.Get() / Sensitivity.Otherwise;
    return input.MouseMotion() * Vec2(speed, PlayerSettings::InvertLook.Get() ? -speed : speed);
}

Vec2 StickLook(const Input& input, float seconds) {
    constexpr float Fastest = 180;  // degrees a second
    return WithDeadZone(input.Stick(PadStick::Right)) * (Fastest * seconds);
}

}  // namespace engine
