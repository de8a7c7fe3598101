#include "city/player/CameraShakeEventSystem.h"

#include "city/core/Groups.h"

namespace city {

SYSTEM(CameraShakeEventSystem).In<StructuralSystemGroup>();

void CameraShakeEventSystem::OnUpdate() {
    constexpr float ShakeDistance = 15;
    const Vec3 player = player_.Count() == 1 ? Entities().Get<LocalTransform>(player_.Single()).Position : Vec3(INFINITY);
    CommandBuffer& later = Commands(CommandPoint::BeginSimulation);
    events_.Each([&](Entity event, const CameraShakeEventData& shake) {
        later.Destroy(event);
        if (cameraController_ && DistanceSquared(player, shake.Position) < ShakeDistance * ShakeDistance)
            cameraController_->ActivateShake();
    });
}

}  // namespace city
