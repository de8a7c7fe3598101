#pragma once

#include "city/core/DefaultWorldUtils.h"
#include "city/core/GeneralSettings.h"
#include "city/core/InitializerBase.h"
#include "city/core/RuntimeConfig.h"
#include "engine/physics/PhysicsStep.h"
#include "engine/scene/Injection.h"

namespace city {

// Holds the scene's settings asset, for itself and for the configuration components that refer to it.
class CitySettingsInitializerRoot : public InitializerBase {
public:
    template <typename T>
    T* GetSettings() const {
        return dynamic_cast<T*>(SettingsObject());
    }
    virtual void SetSettings(SettingsAsset* settings) = 0;  // an asset of another type counts as none
    static void BakeSimulation(Baker& baker, const GeneralSettingDataSimulation& settings);

    void OnDestroy() override;

protected:
    virtual SettingsAsset* SettingsObject() const = 0;
    // Puts a record in the place of the baked one. The asset may have been replaced, or first assigned, since the baking.
    template <typename T>
    void Publish(const T& reference) {
        engine::EntityManager& entities = DefaultWorldUtils::EntityManager();
        if (entities.HasSingle<T>()) entities.EditSingle<T>() = reference;
        else published_.push_back(entities.Create(reference));
    }
    // All records of the simulation, and its physics.
    void ApplySimulation(const GeneralSettingDataSimulation& settings);

private:
    std::vector<Entity> published_;  // hold records that were not baked, and go with this component
};
template <typename T>
class CitySettingsInitializerBase : public CitySettingsInitializerRoot {
public:
    Ref<T> settings;

    void SetSettings(SettingsAsset* asset) override { settings = dynamic_cast<T*>(asset); }

protected:
    SettingsAsset* SettingsObject() const override { return settings.Get(); }
};

// Applies the core settings.
class CitySettingsCoreInitializer : public CitySettingsInitializerBase<GeneralSettingDataCore> {
public:
    void Initialize() override;
    static void InitializeStatic(const GeneralSettingDataCore& settings);
    // The physics of entities runs only where it is simulated.
    static void SwitchPhysics(PhysicsSimulationType type, bool pellowSimulation);
    // For characters and the player's car. Traffic may do without bodies, but these go nowhere without theirs.
    static void KeepPhysicsOn();
};

// Applies the settings of the whole simulation, and gives them to the components of its scene that ask for them.
class CitySettingsSimulationInitializer : public CitySettingsInitializerBase<GeneralSettingDataSimulation>, public Installer {
public:
    void Initialize() override;
    void InstallBindings(Services& services) override { services.Bind<GeneralSettingDataSimulation>(settings); }
};

// Rebuild the records of the settings while the game runs, after the scene's settings asset was changed or replaced.
class GeneralCoreSettingsRuntimeAuthoring
    : public RuntimeConfigUpdater<GeneralCoreSettingsDataReference, GeneralCoreSettingsData> {
public:
    Ref<CitySettingsInitializerRoot> settingsInitializer;
    bool Updatable() const override { return false; }
    GeneralCoreSettingsData CreateConfigBlob() const override;
    void Bake(Baker&) override {}  // the initializer's baker makes the record
};
class GeneralSettingsCommonRuntimeAuthoring
    : public RuntimeConfigUpdater<CommonGeneralSettingsReference, CommonGeneralSettingsData> {
public:
    Ref<CitySettingsInitializerRoot> settingsInitializer;
    bool Updatable() const override { return false; }
    CommonGeneralSettingsData CreateConfigBlob() const override;
    void Bake(Baker&) override {}
};

class PhysicsStepRuntimeAuthoring : public RuntimeValueConfigUpdater<PhysicsStep> {
public:
    Ref<CitySettingsInitializerRoot> settingsInitializer;  // may be missing
    bool IgnoreExist() const override { return true; }
    PhysicsStep CreateConfig() const override;

protected:
    void OnConfigUpdatedInternal() override;
};

}  // namespace city
