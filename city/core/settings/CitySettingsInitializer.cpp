/*
 * Turns the general settings into records that entities can read, either while baking or at run
 * time, and switches the physics phase to match. ForCoreRecords and ForRecords are the one list of
 * records for both ways, so that baked and published settings agree. The initializers publish all
 * records of their settings at once. The RuntimeAuthoring components each make a single config
 * from the same settings, which they get through the initializer they refer to.
 */
#include "city/core/CitySettingsInitializer.h"

#include "engine/baking/OnlyOne.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

ONLY_ONE_OF(CitySettingsInitializerRoot);

COMPONENT(CitySettingsCoreInitializer) { field("settings", &CitySettingsCoreInitializer::settings); }
COMPONENT(CitySettingsSimulationInitializer) { field("settings", &CitySettingsSimulationInitializer::settings); }
COMPONENT(GeneralCoreSettingsRuntimeAuthoring) {
    field("settingsInitializer", &GeneralCoreSettingsRuntimeAuthoring::settingsInitializer);
}
COMPONENT(GeneralSettingsCommonRuntimeAuthoring) {
    field("settingsInitializer", &GeneralSettingsCommonRuntimeAuthoring::settingsInitializer);
}
COMPONENT(PhysicsStepRuntimeAuthoring) { field("settingsInitializer", &PhysicsStepRuntimeAuthoring::settingsInitializer); }

namespace {

// Hands out each record that is made of the settings, with its holder.
template <typename Visit>
void ForCoreRecords(const GeneralSettingDataCore& settings, Visit visit) {
    // A record added here reaches baking and run time, for core and simulation settings alike.
    visit(GeneralCoreSettingsDataReference{MakeRecord(GeneralCoreSettingsData(settings))});
}
template <typename Visit>
void ForRecords(const GeneralSettingDataSimulation& settings, Visit visit) {
    // Simulation settings are core settings too, so their core record comes along.
    ForCoreRecords(settings, visit);
    visit(CommonGeneralSettingsReference{MakeRecord(CommonGeneralSettingsData(settings))});
    visit(PedestrianGeneralSettingsReference{MakeRecord(PedestrianGeneralSettingsData(settings))});
    visit(TrafficGeneralSettingsReference{MakeRecord(TrafficGeneralSettingsData(settings))});
}

// Null means that no initializer is set or that it has no settings of type T; both are logged
// under the name of the asking component. The callers have to supply a default.
template <typename T>
const T* SettingsOf(const Component& asking, const Ref<CitySettingsInitializerRoot>& initializer) {
    const T* settings = initializer ? initializer->GetSettings<T>() : nullptr;
    if (!settings) Log::Error("{} {}. Settings of type {} are not assigned", asking.Type().Name, asking.Name(), TypeName<T>);
    return settings;
}

}  // namespace

BAKER(CitySettingsCoreInitializer) {
    // Without settings nothing is baked, and no error is logged here; Initialize reports it at run
    // time.
    if (authoring.settings)
        ForCoreRecords(*authoring.settings, [&](const auto& reference) { baker.Add(baker.Extra(), reference); });
}
BAKER(CitySettingsSimulationInitializer) {
    if (authoring.settings) CitySettingsInitializerRoot::BakeSimulation(baker, *authoring.settings);
}

void CitySettingsInitializerRoot::BakeSimulation(Baker& baker, const GeneralSettingDataSimulation& settings) {
    ForRecords(settings, [&](const auto& reference) { baker.Add(baker.Extra(), reference); });
}

// Publishes the records first and then switches the physics phase, for which the core part of the
// settings is enough.
void CitySettingsInitializerRoot::ApplySimulation(const GeneralSettingDataSimulation& settings) {
    ForRecords(settings, [this](const auto& reference) { Publish(reference); });
    CitySettingsCoreInitializer::InitializeStatic(settings);
}

void CitySettingsInitializerRoot::OnDestroy() {
    // The default world may already be gone when the scene closes, and then there is nothing to
    // destroy in it.
    if (World* world = World::FindDefault()) world->Entities().Destroy(published_);
}

void CitySettingsCoreInitializer::Initialize() {
    if (!settings) {
        Log::Error("CitySettingsCoreInitializer {}. No settings are assigned", Name());
        return;
    }
    ForCoreRecords(*settings, [this](const auto& reference) { Publish(reference); });
    InitializeStatic(*settings);
}

// Static, so that ApplySimulation can use it too, without a core initializer in the scene.
void CitySettingsCoreInitializer::InitializeStatic(const GeneralSettingDataCore& settings) {
    SwitchPhysics(settings.SimulationType(), settings.PellowSimulation());
}

// The phase runs only if both agree: with NoPhysics it is off even when pellowSimulation is true,
// and without pellowSimulation it is off for every type.
void CitySettingsCoreInitializer::SwitchPhysics(PhysicsSimulationType type, bool pellowSimulation) {
    DefaultWorldUtils::SwitchActiveManagedSystem<PhysicsPhase>(pellowSimulation && type != PhysicsSimulationType::NoPhysics);
}

// Overrides the settings: the phase runs and the step simulates, whatever they say. It has to come
// after the initializers, since a later SwitchPhysics can turn the phase off again. The step is
// edited only if there is one, as a scene needn't have it.
void CitySettingsCoreInitializer::KeepPhysicsOn() {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    DefaultWorldUtils::SwitchActiveManagedSystem<PhysicsPhase>(true);
    if (entities.HasSingle<PhysicsStep>()) entities.EditSingle<PhysicsStep>().Simulation = PhysicsStep::Kind::Simulated;
}

void CitySettingsSimulationInitializer::Initialize() {
    if (!settings) {
        Log::Error("CitySettingsSimulationInitializer {}. No settings are assigned", Name());
        return;
    }
    ApplySimulation(*settings);
}

GeneralCoreSettingsData GeneralCoreSettingsRuntimeAuthoring::CreateConfigBlob() const {
    const auto* settings = SettingsOf<GeneralSettingDataCore>(*this, settingsInitializer);
    // Without settings the record is made from default ones, after SettingsOf has logged the
    // error, so that readers still find a record.
    return settings ? GeneralCoreSettingsData(*settings) : GeneralCoreSettingsData(GeneralSettingDataCore());
}

CommonGeneralSettingsData GeneralSettingsCommonRuntimeAuthoring::CreateConfigBlob() const {
    const auto* settings = SettingsOf<GeneralSettingDataSimulation>(*this, settingsInitializer);
    return settings ? CommonGeneralSettingsData(*settings) : CommonGeneralSettingsData(GeneralSettingDataSimulation());
}

// Starts from the existing step, or a default one, and replaces only the kind of simulation. If
// there is no initializer or it has no settings, the kind stays as well, and nothing is logged.
PhysicsStep PhysicsStepRuntimeAuthoring::CreateConfig() const {
    PhysicsStep step;
    // What the scene's step has beyond the kind of simulation stays.
    if (const World* world = World::FindDefault())
        if (const auto* existing = world->Entities().TryGet<PhysicsStep>(ConfigEntity)) step = *existing;
    if (settingsInitializer) {
        if (const auto* settings = settingsInitializer->GetSettings<GeneralSettingDataCore>())
            step.Simulation = settings->PellowPhysics() ? PhysicsStep::Kind::Simulated : PhysicsStep::Kind::None;
    }
    return step;
}

// The step holds only the kind of simulation. The phase that runs it is switched separately, so a
// change of the config has to do both.
void PhysicsStepRuntimeAuthoring::OnConfigUpdatedInternal() {
    if (!settingsInitializer) return;
    if (const auto* settings = settingsInitializer->GetSettings<GeneralSettingDataCore>())
        CitySettingsCoreInitializer::SwitchPhysics(settings->SimulationType(), settings->PellowSimulation());
}

}  // namespace city
