/*
 * Pushes people away from an explosion on this peer. Whoever lies limp in the sphere is thrown
 * limb by limb through physics, and the same call then goes on to the local player. He is shoved
 * through his controller and his live camera is jolted, both by a share that shrinks with his
 * distance.
 */
#include "game/combat/BlastWave.h"

#include "engine/camera/VirtualCamera.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "game/rig/ThirdPersonController.h"
#include "game/world/NetPlayer.h"

namespace game {

void ThrowPeopleAround(const SceneObject& explosive, float radius) {
    constexpr float Fastest = 10, LowerBy = 3;  // m/s; metres
    const Vec3 center = explosive.Position();
    const QueryFilter people{.Layers = Layers::MaskOf({"Player", "Character"}), .Triggers = false, .WorldOf = &explosive};
    for (const Collider* each : OverlapSphere(center, radius, people)) {
        if (RigidBody* limb = each->Owner().Get<RigidBody>())
            limb->AddExplosionForce(Fastest, center, radius, LowerBy, ForceMode::VelocityChange);
    }
    ThrowLocalPlayer(explosive, radius);
}

// Within the radius most blasts kill.
void ThrowLocalPlayer(const SceneObject& explosive, float radius) {
    constexpr float Fastest = 10, Lift = 0.6f;        // m/s; the share of it that leads up
    constexpr float MostShaking = 4, Shaking = 0.8f;  // the gain; s
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    // Also keeps the division by the radius below from dividing by zero.
    if (!player || radius <= 0) return;
    const Vec3 way = player->Owner().Position() - explosive.Position();
    // Falls evenly from 1 at the centre to 0 at twice the radius: with a radius of 10 m, somebody
    // 5 m away gets 0.75 and somebody 10 m away 0.5.
    const float share = 1 - Length(way) / (2 * radius);
    if (share <= 0) return;
    ThirdPersonController* controller = player->Owner().Get<ThirdPersonController>();
    // At a share of 0.5 this is 5 m/s outwards and 3 m/s up. Without an enabled controller the
    // shove is left out, but the view still shakes.
    if (controller && controller->IsActiveAndEnabled())
        controller->AddShove((NormalizedSafe(Flat(way)) + Up * Lift) * (Fastest * share));
    const CameraDirector* director = player->GetStage().FindFirst<CameraDirector>();
    const VirtualCamera* camera = director ? director->Live() : nullptr;
    if (CameraNoise* noise = camera ? camera->Owner().Get<CameraNoise>() : nullptr) noise->Jolt(MostShaking * share, Shaking);
}

}  // namespace game
