#include "city/vehicles/CarDamage.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/ViewVolume.h"
#include "engine/scene/Stage.h"

namespace city {

bool MayWreckGo(const Vec3& place, double secondsBurntOut) {
    constexpr double Longest = 30;              // nor is it in the way for ever
    constexpr float Radius = 4, FarAway = 150;  // metres
    const Stage* stage = Stage::FindCurrent();
    const SceneCamera* camera = stage ? SceneCamera::Main(*stage) : nullptr;
    if (!camera || secondsBurntOut >= Longest) return true;
    const Camera eyes = camera->View();
    return Distance(eyes.Position, place) > FarAway || !ViewVolume(eyes.ViewProjection()).Touches(place, Radius);
}

}  // namespace city
