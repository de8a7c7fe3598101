#include "game/character/Effects.h"

#include "engine/scene/ObjectPool.h"
#include "engine/scene/Tween.h"

namespace game {

SceneObject* ShowAt(const Ref<SceneObject>& effect, const Vec3& place, const Quat& rotation, float seconds) {
    if (!effect) return nullptr;
    const auto put = [&](SceneObject& copy) { copy.SetPositionAndRotation(place, rotation); };
    SceneObject& copy = ObjectPoolHelper::Clone(*effect, /*autocreatepool=*/true, put);
    put(copy);
    StopTweens(copy);  // a new round may have cleared it away earlier
    CallLater(copy, seconds, [&copy] { ObjectPoolHelper::ReturnToPool(copy); });
    return &copy;
}

}  // namespace game
