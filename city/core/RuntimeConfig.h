#pragma once

#include "city/City.h"
#include "engine/baking/Baker.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/RecordRef.h"
#include "engine/scene/Component.h"

// Nearly every tunable of the city lies in a settings component of the scene, and systems read it as an immutable record
// that one entity of the default world holds. What binds the two:
//
//     struct AntistuckConfig { bool AntistuckEnabled; float TargetDirectionTime; ... };       // the record
//     struct AntistuckConfigReference { RecordRef<AntistuckConfig> Config; };                  // its holder
//
//     struct AntistuckConfigAuthoring : RuntimeConfigUpdater<AntistuckConfigReference, AntistuckConfig> {
//         AntistuckConfig CreateConfigBlob() const override { return {.AntistuckEnabled = antistuckEnabled, ...}; }
//     };
//
// The record is baked when the scene is loaded, and built anew from the component's values when the scene starts.
namespace city {

// Base of all configuration components. `Sync` runs after a person or tool changed a value.
class SyncConfigBase : public Component, public BakesItself {
public:
    virtual void Sync() {}
    void Bake(Baker&) override {}
};

// Owns an entity of the default world that carries its configuration, and can replace it while the game runs.
class RuntimeEntityConfigBase : public SyncConfigBase {
public:
    bool IsInitialized = false;  // it has built its entity itself
    Entity ConfigEntity;
    bool ConfigUpdated = false;  // a value was edited since

    // The new entity is complete before the old one goes; a reference to the old record keeps that alive.
    void Create();
    // While the game runs: builds the configuration from the values as they are now.
    void UpdateConfig();
    bool UpdateAvailable() const;
    void OnInspectorValueUpdated();
    // An entity that it has built goes with it; a baked one goes with the scene.
    void OnDestroy() override;

    virtual bool UpdateAvailableByDefault() const { return true; }
    virtual bool Updatable() const { return true; }  // offered to people
    // A missing configuration is no mistake.
    virtual bool IgnoreExist() const { return false; }
    virtual ComponentSet GetEntityArchetype() const { return {}; }

protected:
    virtual void ConvertInternal(EntityManager& entities, Entity entity) = 0;
    virtual void OnConfigUpdatedInternal() {}
};

// Creates its configuration when it starts.
class RuntimeEntityConfig : public RuntimeEntityConfigBase {
public:
    void OnStart() override { Create(); }
};

// Binds to the configuration that was baked, and waits for it for a while when the scene's entities are not there yet.
class RuntimeConfigAwaiterBase : public RuntimeEntityConfigBase {
public:
    static constexpr float MaxAwaitTime = 4;  // seconds of game time

    bool RecreateOnStart = false;
    // Called by the scene's RuntimeConfigManager.
    virtual void Initialize(bool recreateOnStart);

protected:
    virtual const ComponentType& ConfigType() const = 0;

private:
    bool Bind();
    Routine WaitForEntityLoad();
    bool wasInitialized_ = false;
};

// T: the component that the configuration's entity carries.
template <typename T>
class RuntimeConfigAwaiter : public RuntimeConfigAwaiterBase {
protected:
    const ComponentType& ConfigType() const final { return TypeOf<T>(); }
};

// T holds a record of type TBlob in its one field.
template <typename T, typename TBlob>
class RuntimeConfigUpdater : public RuntimeConfigAwaiter<T> {
public:
    virtual TBlob CreateConfigBlob() const = 0;
    void Bake(Baker& baker) override { baker.Add(baker.Extra(), T{baker.Record(CreateConfigBlob())}); }

protected:
    void ConvertInternal(EntityManager& entities, Entity entity) override {
        entities.Add(entity, T{MakeRecord(CreateConfigBlob())});
    }
};

// The same where the component's fields are those of the record, each described once:
//
//     class AntistuckConfigAuthoring : public RecordConfig<AntistuckConfigReference, AntistuckConfig> {};
//     COMPONENT(AntistuckConfigAuthoring) { field("targetDirectionTime", &AntistuckConfig::TargetDirectionTime).Unit("s"); }
template <typename T, typename TBlob>
class RecordConfig : public RuntimeConfigUpdater<T, TBlob>, public TBlob {
public:
    TBlob CreateConfigBlob() const override { return *this; }
};

// T holds the values itself.
template <typename T>
class RuntimeValueConfigUpdater : public RuntimeConfigAwaiter<T> {
public:
    virtual T CreateConfig() const = 0;
    void Bake(Baker& baker) override { baker.Add(baker.Extra(), CreateConfig()); }

protected:
    void ConvertInternal(EntityManager& entities, Entity entity) override { entities.Add(entity, CreateConfig()); }
};

}  // namespace city
