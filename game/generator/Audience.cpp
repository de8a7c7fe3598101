/*
 * Tests a place against the main camera, by distance first and then by view volume; without a
 * camera nothing counts as seen.
 */
#include "game/generator/Audience.h"

#include "engine/render/SceneCamera.h"
#include "engine/render/ViewVolume.h"
#include "engine/scene/Stage.h"

namespace game {

bool IsSeen(const Stage& stage, const Vec3& place, float size) {
    constexpr float Near = 150;
    const SceneCamera* camera = SceneCamera::Main(stage);
    return camera && Distance(camera->Owner().Position(), place) < Near &&
           ViewVolume(camera->View().ViewProjection()).Touches(place, size);
}

}  // namespace game
