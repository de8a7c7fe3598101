#pragma once

#include "city/utility/SingletonSceneComponent.h"
#include "engine/entities/Component.h"
#include "engine/render/Effects.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/SerializableDictionary.h"

#include <map>

namespace city {

// On a pooled effect. It returns to its pool by itself: when what it follows is gone, or after its time, with its last
// particle.
class VFXBehaviour : public Component {
public:
    void Play(const Vec3& vfxPosition);         // for as long as the effect emits
    void PlayOneShot(const Vec3& vfxPosition);  // for as long as a particle lives
    void Play(float duration, const Vec3& vfxPosition);
    // The offsets turn with what is followed.
    void Play(Entity entityToTrack, float duration, const Vec3& offset);
    void Play(SceneObject& transformToTrack, float duration, const Vec3& offset);
    void PlayAbove(Entity entityToTrack, float duration, float height);  // however that lies
    void Destroy() { ObjectPoolHelper::ReturnToPool(Owner()); }

    bool OutOfTime() const;
    Entity EntityToTrack() const { return entityToTrack_.value_or(Entity()); }

    void OnLateFrame() override;
    void OnDisable() override;

private:
    void Start(float duration);
    bool FollowEntity();  // false when it is gone

    std::optional<double> destroyTime_;
    std::optional<Entity> entityToTrack_;
    Vec3 relativeOffset_{0, 0, 0};
    bool offsetTurns_ = true;
    bool isCarried_ = false;  // it hangs below the object that it follows
};

enum class VFXType : int32_t { DefaultCarExplosion, DefaultCarSmoke, DefaultBulletSparks, HydrantWater };

//     if (VFXBehaviour* smoke = VFXFactory::Instance()->GetVFX(VFXType::DefaultCarSmoke)) smoke->Play(car, 10, 2.0f * Up);
class VFXFactory : public SingletonSceneComponent<VFXFactory> {
public:
    int poolSize = 15;
    SerializableObjectDictionary<VFXType, ParticleEffect> vfxPrefabData;

    VFXBehaviour* GetVFX(VFXType type);  // null for a type without a template; the log says so once

    void OnCreate() override;

private:
    ObjectPool* PoolOf(VFXType type);

    std::map<VFXType, Ref<ObjectPool>> vfxPools_;
};

}  // namespace city
