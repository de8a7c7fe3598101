#pragma once

#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "engine/entities/Query.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/SceneObject.h"

// A player with a pad.
namespace city {

// Whether he sees the crosshair on whoever is there.
inline bool HasCaught(EntityManager& entities, const Vec3& way) {
    constexpr float Near = 0.94f;  // the cosine
    const Query<const InputComponent, On<PlayerTag>> players(entities);
    if (players.Count() != 1) return false;
    const Vec3 caught = entities.Get<const InputComponent>(players.Single()).CaughtDirection;
    return Dot(NormalizedSafe(Flat(caught)), NormalizedSafe(Flat(way))) > Near;
}

// Zero stands.
inline void WalkByPad(const SceneCamera& camera, const Vec3& way) {
    const Vec3 tilt = Conjugate(AngleAxis(camera.Owner().EulerAngles().y, Up)) * NormalizedSafe(Flat(way));
    Input::Current().Tilt(PadStick::Left, {tilt.x, tilt.z});
}

}  // namespace city
