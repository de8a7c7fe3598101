#pragma once

#include "engine/render/Camera.h"
#include "engine/scene/Component.h"

namespace engine {

// A perspective camera that looks along its object's z axis. The game is seen through the one on an active object with the tag
// "MainCamera".
class SceneCamera : public Component {
public:
    float fieldOfView = 60;
    float aspect = 16 / 9.0f;
    float nearPlane = 0.3f;
    float farPlane = 1000;

    Camera View() const;
    static SceneCamera* Main(const Stage& stage);  // null while there is none
};

}  // namespace engine
