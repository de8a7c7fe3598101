/*
 * Describes the camera component's fields with their ranges, turns it into a Camera for rendering
 * and finds the main one of a stage.
 */
#include "engine/frame/SceneCamera.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(SceneCamera) {
    field("fieldOfView", &SceneCamera::fieldOfView).Range(1, 179).Unit("degrees");
    field("aspect", &SceneCamera::aspect).Range(0.1, 10);
    field("nearPlane", &SceneCamera::nearPlane).Range(0.001, 100).Unit("m");
    field("farPlane", &SceneCamera::farPlane).Range(1, 100000).Unit("m");
}

Camera SceneCamera::View() const {
    // Position and rotation come from the owning object, the lens from the fields.
    return {.Position = Owner().Position(),
            .Rotation = Owner().Rotation(),
            .FieldOfView = fieldOfView,
            .Aspect = aspect,
            .Near = nearPlane,
            .Far = farPlane};
}

SceneCamera* SceneCamera::Main(const Stage& stage) {
    // Tagged objects without a SceneCamera are passed over; the first that has one wins.
    for (SceneObject* object : stage.FindAllWithTag("MainCamera"))
        if (auto* camera = object->Get<SceneCamera>()) return camera;
    return nullptr;
}

}  // namespace engine
