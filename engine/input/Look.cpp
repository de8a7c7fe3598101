#include "engine/input/Look.h"

#include "engine/input/Input.h"
#include "engine/storage/Preferences.h"

namespace engine {

Vec2 LookMotion(const Input& input) {
    constexpr float UsualSensitivity = 5;
    const float speed = Preferences::GetFloat("LookSensitivity", UsualSensitivity) / UsualSensitivity;
    return input.MouseMotion() * Vec2(speed, Preferences::GetInt("InvertLook") == 1 ? -speed : speed);
}

}  // namespace engine
