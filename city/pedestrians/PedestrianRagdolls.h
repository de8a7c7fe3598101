#pragma once

#include "city/core/PedestrianSkinFactory.h"
#include "engine/people/Fallen.h"
#include "engine/scene/Injection.h"

// The bodies of the dead, as scene objects. Both components bind themselves as services of their scene.
namespace engine {
class Animator;
class ObjectPool;
}  // namespace engine

namespace city {

class PedestrianSpawnerConfigHolder;

// How the dead fly who were struck that way. Only blasts lift people.
Throw ThrowBy(const Vec3& forceDirection);
// How far ahead of where the car has met him somebody has to fall: the car drives on until he does.
Vec3 AheadOf(const HittingCar& car);

struct IPedestrianRagdollFactory {
    // From a pool, in one piece and looking like that skin. Null, after an error in the log, when the skin has none.
    virtual PedestrianRagdoll* SpawnRagdoll(int skinIndex) = 0;

protected:
    ~IPedestrianRagdollFactory() = default;
};

class PedestrianRagdollFactory final : public Component, public IPedestrianRagdollFactory, public Installer {
public:
    void Construct(PedestrianSpawnerConfigHolder& people, IPedestrianRagdollPrefabProvider& prefabs);
    void InstallBindings(Services& services) override { services.Bind<IPedestrianRagdollFactory>(*this); }
    void OnStart() override;

    PedestrianRagdoll* SpawnRagdoll(int skinIndex) override;

private:
    std::string SkinName(int skinIndex) const;

    Ref<PedestrianSpawnerConfigHolder> people_;
    std::vector<Ref<PedestrianRagdoll>> prefabs_;  // by skin index, as are the pools
    std::vector<Ref<ObjectPool>> pools_;
};

// Lets bodies fall, and clears them away.
class PedestrianRagdollSpawner final : public Component, public Installer {
public:
    float ragdollEnabledDuration = 5;  // seconds; longer while somebody looks

    void Construct(IPedestrianRagdollFactory& factory) { factory_ = factory; }
    void InstallBindings(Services& services) override { services.Bind<PedestrianRagdollSpawner>(*this); }

    // `pose` is called before it goes limp. Without one it falls from a relaxed stand.
    void SpawnRagdoll(int skinIndex, const Vec3& position, const Quat& rotation, const Vec3& forceDirection,
                      float forceMultiplier, const HittingCar& car = {}, const std::function<void(Animator&)>& pose = {});
    void OnFrame() override;

private:
    struct Fallen {
        Ref<PedestrianRagdoll> Ragdoll;
        std::unique_ptr<LyingBody> Body;
        double Until = 0;
    };
    Ref<IPedestrianRagdollFactory> factory_;
    std::vector<Fallen> fallen_;
};

}  // namespace city
