#include "city/graph/TrafficLightHybridService.h"

#include "city/core/CitySettingsInitializer.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/Groups.h"
#include "city/graph/LightCycle.h"
#include "city/road/TrafficLightObject.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(TrafficLightHybridService) {
    using T = TrafficLightHybridService;
    field("citySettingsInitializer", &T::citySettingsInitializer).Help("None: the first in the loaded scenes");
    field("isActive", &T::isActive).Help("Also where traffic is entities throughout");
    field("registerLightStates", &T::registerLightStates).Help("Code can ask for the state of a handler");
    field("registerLightEntities", &T::registerLightEntities).Help("Code can force the state of a handler");
}

// States are seldom forced. So the handlers are searched, and no table has to follow the sections that come and go.
static Entity FindHandler(int id) {
    World* world = World::FindDefault();
    if (!world) return {};
    Entity found;
    Query<const LightHandlerID, On<LightHandlerComponent>>(world->Entities())
        .Each([&](Entity handler, const LightHandlerID& own) {
            if (own.Value == id) found = handler;
        });
    return found;
}

const GeneralSettingDataCore* TrafficLightHybridService::Settings() const {
    const CitySettingsInitializerRoot* initializer =
        citySettingsInitializer ? citySettingsInitializer.Get() : GetStage().FindFirst<CitySettingsInitializerRoot>();
    return initializer ? initializer->GetSettings<GeneralSettingDataCore>() : nullptr;
}

bool TrafficLightHybridService::PellowSimulation() const {
    const GeneralSettingDataCore* settings = Settings();
    return !settings || settings->PellowSimulation();
}

void TrafficLightHybridService::OnStart() {
    if (!citySettingsInitializer) citySettingsInitializer = GetStage().FindFirst<CitySettingsInitializerRoot>();
    if (!Settings()) Log::Error("TrafficLightHybridService. CitySettingsInitializer not assigned.");
    // Posts that were switched on before there was a service.
    for (TrafficLightObject* post : GetStage().FindAll<TrafficLightObject>())
        if (post->autoRegister && post->IsActiveAndEnabled()) post->RegisterFrames();
}

void TrafficLightHybridService::AddListener(ITrafficLightListener& listener, int id) {
    if (id == 0 || !IsActive()) return;
    Listener& added = lightListeners_[id].emplace_back(Listener{&listener});
    if (auto* component = dynamic_cast<Component*>(&listener)) added.AsComponent = Ref<Component>(component);
    if (const auto known = lightStateData_.find(id); known != lightStateData_.end())
        listener.UpdateState(known->second.To(listener));
}

void TrafficLightHybridService::RemoveListener(ITrafficLightListener& listener, int id) {
    const auto found = lightListeners_.find(id);
    if (found == lightListeners_.end()) return;
    std::vector<Listener>& listeners = found->second;
    std::erase_if(listeners, [](const Listener& other) { return other.IsGone(); });
    if (const auto first = std::ranges::find(listeners, &listener, &Listener::Target); first != listeners.end())
        listeners.erase(first);
    if (listeners.empty()) lightListeners_.erase(found);
}

void TrafficLightHybridService::UpdateState(int id, const Shown& state) {
    lightStateData_[id] = state;
    const auto found = lightListeners_.find(id);
    if (found == lightListeners_.end()) return;
    // Listeners may come and go while they are told.
    for (const Listener& listener : std::vector(found->second)) {
        const auto now = lightListeners_.find(id);
        if (now == lightListeners_.end()) return;
        if (!listener.IsGone() && std::ranges::count(now->second, listener.Target, &Listener::Target) > 0)
            listener.Target->UpdateState(state.To(*listener.Target));
    }
}

LightState TrafficLightHybridService::GetLightState(int id) const {
    const auto known = lightStateData_.find(id);
    return registerLightStates && known != lightStateData_.end() ? known->second.ToCars : LightState::Uninitialized;
}

bool TrafficLightHybridService::ForceLightState(int id, LightState state) {
    const Entity handler = registerLightEntities && IsActive() ? FindHandler(id) : Entity();
    if (!handler) return false;
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    entities.Add<LightHandlerOverrideStateTag>(handler);
    entities.Edit<LightHandlerComponent>(handler).State = state;
    entities.Switch<LightHandlerStateUpdateTag>(handler, true);
    return true;
}

bool TrafficLightHybridService::RemoveForceLightState(int id) {
    const Entity handler = registerLightEntities && IsActive() ? FindHandler(id) : Entity();
    if (!handler) return false;
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (!entities.Has<LightHandlerOverrideStateTag>(handler)) return false;
    entities.Remove<LightHandlerOverrideStateTag>(handler);
    entities.Switch<LightHandlerInitTag>(handler, true);
    return true;
}

// Hands the states that have changed to the service.
struct TrafficLightHybridEventSystem : System {
    Query<On<LightHandlerID, LightHandlerComponent, LightHandlerStateUpdateTag>> handlers_{Required};

    void OnUpdate() override {
        EntityManager& entities = Entities();
        const Ref<TrafficLightHybridService> service = TrafficLightHybridService::InstanceIfExist();
        if (!service || !service->IsActive()) return;
        for (const Entity handler : handlers_.Snapshot()) {
            if (!service || !entities.Exists(handler)) continue;  // a listener may do anything
            entities.Switch<LightHandlerStateUpdateTag>(handler, false);
            const LightState toCars = entities.Get<LightHandlerComponent>(handler).State;
            service->UpdateState(
                entities.Get<LightHandlerID>(handler).Value,
                {toCars, entities.Has<ArrowLightTag>(handler) ? toCars : LightCycle::StateForPeople(entities, handler)});
        }
    }
};
SYSTEM(TrafficLightHybridEventSystem).In<LateSimulationGroup>().WithWorld();

}  // namespace city
