#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

namespace engine {
class Animator;
class Collider;
class RigidBody;
}  // namespace engine

namespace city {

struct IRagdoll {
    virtual void SwitchActiveState(bool isActive, const Vec3& forceDirection, float forceMultiplier) = 0;

protected:
    ~IRagdoll() = default;
};

// On the root of a rigged figure. Either the root's animator, collider and body are in charge, or the bodies of the bones.
// A body that has come to rest is not moved again, whoever falls onto it.
// Whenever it is enabled the figure is animated again, with its bones where they were when it was created.
class RagdollBase : public Component, public IRagdoll {
public:
    static constexpr float DEFAULT_RAGDOLL_FORCE = 10;  // N s, for each bone

    void SwitchActiveState(bool isActive, const Vec3& forceDirection, float forceMultiplier) override;
    // With the last push. `model` is for derived types.
    virtual void SwitchActiveState(bool isActive, SceneObject* model = nullptr);

    void OnCreate() override;
    void OnEnable() override { SwitchActiveState(false); }

private:
    Routine StayPut();

    struct BoneShape {
        Ref<engine::Collider> Collider;
        Vec3 LocalPosition;
        Quat LocalRotation;
    };

    std::vector<BoneShape> shapes_;
    std::vector<Ref<RigidBody>> bodies_;
    Vec3 impulse_{0, 0, 0};
    RoutineHandle restsLater_;
};

}  // namespace city
