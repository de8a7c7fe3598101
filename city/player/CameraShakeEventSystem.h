#pragma once

#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/player/CameraController.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// An explosion near the player shakes the camera.
struct CameraShakeEventSystem : System {
    Query<const LocalTransform, On<PlayerTag>> player_{Required};
    Query<const CameraShakeEventData> events_{Required};

    void Initialize(CameraController& cameraController) { cameraController_ = cameraController; }
    void OnUpdate() override;

private:
    Ref<CameraController> cameraController_;
};

}  // namespace city
