/*
 * Keeps pools of limp bodies and lays one down where a pedestrian has died. The factory picks the
 * pool by skin index and switches on the model named like the skin; the spawner then places, poses
 * and throws the body and remembers it in fallen_. OnFrame gives it back to its pool when its time
 * is over and it may go. Construct has to come before OnStart, which builds the pools from the
 * prefabs stored there.
 */
#include "city/pedestrians/PedestrianRagdolls.h"

#include "city/crowd/PedestrianSkins.h"
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"
#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/people/Fallen.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(PedestrianRagdollFactory) { field.Inject<&PedestrianRagdollFactory::Construct>(); }
COMPONENT(PedestrianRagdollSpawner) {
    field("ragdollEnabledDuration", &PedestrianRagdollSpawner::ragdollEnabledDuration)
        .Range(0, 600)
        .Unit("s")
        .Help("How long a body lies there at least. It stays while it is in the picture");
    field.Inject<&PedestrianRagdollSpawner::Construct>();
}

// Expects a direction of length 1, for only then is y the sine of its angle to the ground. A sine
// of 0.5 is 30 degrees: (0, 0.6, 0.8) counts as a blast, (0, 0.4, 0.9) as a shot.
Throw ThrowBy(const Vec3& forceDirection) {
    constexpr float Steep = 0.5f;  // the sine of the least angle to the ground
    return forceDirection.y > Steep ? Throw::ByBlast(forceDirection) : Throw::ByShot(forceDirection);
}

// How far to move a body so that the car does not start inside it. Take a car 4 m long at 10 m/s
// with the person 2.1 m before its middle: the gap is 0.1 m, so 0.4 m are added for room and 0.3 m
// for the delay, 0.7 m in all. A negative gap, with the person within the car's length, adds more.
Vec3 AheadOf(const HittingCar& car) {
    constexpr float Room = 0.5f, Delay = 0.03f;  // metres before its middle; seconds
    const Vec3 velocity = Flat(car.Velocity), way = NormalizedSafe(velocity);
    if (!IsMetHeadOn(car)) return Zero;
    const float gap = Dot(car.ToPerson, way) - car.Size.z / 2;
    return way * std::max(Room - gap, 0.0f) + velocity * Delay;
}

void PedestrianRagdollFactory::Construct(PedestrianSpawnerConfigHolder& people, IPedestrianRagdollPrefabProvider& prefabs) {
    people_ = people;
    prefabs_.clear();
    for (PedestrianRagdoll* prefab : prefabs.GetPrefabs()) prefabs_.emplace_back(prefab);
}

void PedestrianRagdollFactory::OnStart() {
    const PedestrianSettingsConfig* people = people_ ? people_->pedestrianSettingsConfig.Get() : nullptr;
    // The pools then stay empty, and a call of SpawnRagdoll would log an error and return null.
    if (people && (!people->hasRagdoll || people->RagdollType() == RagdollType::Custom)) return;
    const PedestrianSpawnerConfig* spawner = people_ ? people_->pedestrianSpawnerConfig.Get() : nullptr;
    const int count = spawner ? spawner->ragdollPoolSize : 0;
    // A missing prefab still takes its place as null, because the skin index counts through pools_
    // just as through prefabs_.
    for (const Ref<PedestrianRagdoll>& prefab : prefabs_)
        pools_.push_back(prefab ? &PoolManager::Instance().PoolForObject(prefab->Owner(), count) : nullptr);
}

std::string PedestrianRagdollFactory::SkinName(int skinIndex) const {
    const PedestrianSkins* skins = people_ ? people_->pedestrianSkins.Get() : nullptr;
    const PedestrianSkinFactory* rigs = skins ? skins->Rigs() : nullptr;
    const auto* entry = rigs ? rigs->GetEntry(skinIndex) : nullptr;
    return entry && entry->Skin ? entry->Skin->Name() : "";
}

PedestrianRagdoll* PedestrianRagdollFactory::SpawnRagdoll(int skinIndex) {
    // Checked before the cast, which would turn -1 into a huge index.
    const bool isListed = skinIndex >= 0 && skinIndex < std::ssize(pools_);
    ObjectPool* pool = isListed ? pools_[static_cast<size_t>(skinIndex)].Get() : nullptr;
    if (!pool) {
        Log::Error("Ragdoll index '{0}' not found", skinIndex);
        return nullptr;
    }
    PedestrianRagdoll* ragdoll = pool->Pop()->Get<PedestrianRagdoll>();
    // A missing model is only logged; the body is handed out all the same.
    if (const std::string skin = SkinName(skinIndex); !ragdoll->ActiveModel(skin))
        Log::Error("{}: it has no model for the skin '{}'. Add one of that name to modelLst", ragdoll->Name(), skin);
    return ragdoll;
}

void PedestrianRagdollSpawner::SpawnRagdoll(int skinIndex, const Vec3& position, const Quat& rotation,
                                            const Vec3& forceDirection, float forceMultiplier, const HittingCar& car,
                                            const std::function<void(Animator&)>& pose) {
    constexpr float Weakest = 1, Strongest = 5;
    PedestrianRagdoll* ragdoll = factory_ ? factory_->SpawnRagdoll(skinIndex) : nullptr;
    if (!ragdoll) return;
    // The order matters: the body is placed and posed first, then made active, and thrown last,
    // when it can take the push.
    ragdoll->Owner().SetPositionAndRotation(position + AheadOf(car), rotation);
    if (Animator* animator = ragdoll->Owner().Get<Animator>(); animator && pose) pose(*animator);
    // A multiplier of 0.7 from a weak hit is raised to 1, while 1.35 stays as it is.
    ragdoll->SwitchActiveState(true, forceDirection, std::clamp(forceMultiplier, Weakest, Strongest));
    ThrowLimp(ragdoll->Owner(), ThrowBy(forceDirection));
    ThrowLimp(ragdoll->Owner(), Throw::ByCar(car));
    fallen_.push_back(
        {ragdoll, std::make_unique<LyingBody>(ragdoll->Owner()), GetStage().Time.Now().Elapsed + ragdollEnabledDuration});
}

void PedestrianRagdollSpawner::OnFrame() {
    const double now = GetStage().Time.Now().Elapsed;
    // Keeps a body until its time is over, and after that for as long as MayGo refuses. An entry
    // whose ragdoll no longer exists is dropped with nothing to give back. The test itself returns
    // the body to the pool, so it must run just once for each entry, as std::erase_if does.
    std::erase_if(fallen_, [&](const Fallen& one) {
        if (one.Ragdoll && (now <= one.Until || !one.Body->MayGo())) return false;
        if (one.Ragdoll) ObjectPoolHelper::ReturnToPool(one.Ragdoll->Owner());
        return true;
    });
}

}  // namespace city
