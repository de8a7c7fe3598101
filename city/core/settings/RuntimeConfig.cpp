#include "city/core/RuntimeConfig.h"

#include "engine/baking/OnlyOne.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

ONLY_ONE(SyncConfigBase);

void RuntimeEntityConfigBase::Create() {
    EntityManager& entities = World::Default().Entities();
    const Entity made = entities.Create(GetEntityArchetype());
    ConvertInternal(entities, made);
    entities.Destroy(ConfigEntity);
    ConfigEntity = made;
    ConfigUpdated = false;
    IsInitialized = true;
}

void RuntimeEntityConfigBase::OnDestroy() {
    if (World* world = World::FindDefault(); world && IsInitialized) world->Entities().Destroy(ConfigEntity);
}

void RuntimeEntityConfigBase::UpdateConfig() {
    if (!GetStage().IsPlaying()) return;
    Create();
    OnConfigUpdatedInternal();
}

bool RuntimeEntityConfigBase::UpdateAvailable() const {
    return GetStage().IsPlaying() && (UpdateAvailableByDefault() || ConfigUpdated);
}

void RuntimeEntityConfigBase::OnInspectorValueUpdated() {
    ConfigUpdated = true;
    Sync();
}

void RuntimeConfigAwaiterBase::Initialize(bool recreateOnStart) {
    RecreateOnStart = recreateOnStart;
    if (wasInitialized_) Log::Information("halt!!!");
    wasInitialized_ = true;
    if (!Bind()) StartRoutine(WaitForEntityLoad());
}

bool RuntimeConfigAwaiterBase::Bind() {
    World* world = World::FindDefault();
    if (!world) return false;
    QueryBase configs(world->Entities());
    configs.AddTerm(ConfigType(), TermKind::Present);
    const std::vector<Entity> found = configs.Snapshot();
    if (found.empty()) return false;
    if (found.size() > 1)
        Log::Error("Config {}, {} exists {} times; the first one counts", Name(), ConfigType().Name, found.size());
    ConfigEntity = found.front();
    if (RecreateOnStart) UpdateConfig();
    return true;
}

Routine RuntimeConfigAwaiterBase::WaitForEntityLoad() {
    const double finishSearchTime = GetStage().Time.Now().Elapsed + MaxAwaitTime;
    while (true) {
        co_await EndOfFrame();
        if (GetStage().Time.Now().Elapsed >= finishSearchTime) break;
        if (Bind()) co_return;
    }
    if (!IgnoreExist()) Log::Information("Config {}, {} not found", Name(), ConfigType().Name);
}

}  // namespace city
