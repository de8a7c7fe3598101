#pragma once

#include "city/road/ITrafficLightListener.h"
#include "city/utility/SingletonSceneComponent.h"

#include <unordered_map>

namespace city {

class CitySettingsInitializerRoot;
class GeneralSettingDataCore;

// Joins the light handlers, which are entities, to scene objects: posts outside the SubScene follow them, and code can read
// and force their states. Handlers have ids only in the hybrid world.
class TrafficLightHybridService : public SingletonSceneComponent<TrafficLightHybridService>, public ITrafficLightService {
public:
    Ref<CitySettingsInitializerRoot> citySettingsInitializer;  // none: the first in the loaded scenes
    bool isActive = false;                                     // also where traffic is entities throughout
    bool registerLightStates = false;                          // GetLightState answers
    bool registerLightEntities = false;                        // states can be forced

    const GeneralSettingDataCore* Settings() const;
    bool PellowSimulation() const;  // true without settings
    bool IsActive() const { return isActive || !PellowSimulation(); }

    // A listener is told the handler's state at once, if that is known. One that is no component must remove itself before it
    // goes. Neither call does anything for id 0, and none is added while the service is not active.
    void AddListener(ITrafficLightListener& listener, int id) override;
    void RemoveListener(ITrafficLightListener& listener, int id) override;

    LightState GetLightState(int id) const;
    // The handler keeps the state until it is released, or unloaded. False when it is not loaded.
    bool ForceLightState(int id, LightState state);
    // It falls back into step with its crossroad. False when it was not forced.
    bool RemoveForceLightState(int id);

    struct Shown {
        LightState ToCars, ToPeople;
        LightState To(const ITrafficLightListener& listener) const { return listener.IsForPeople() ? ToPeople : ToCars; }
    };
    void UpdateState(int id, const Shown& state);  // for TrafficLightHybridEventSystem

    void OnStart() override;

private:
    struct Listener {
        ITrafficLightListener* Target;
        std::optional<Ref<Component>> AsComponent;

        bool IsGone() const { return AsComponent && !*AsComponent; }
    };

    std::unordered_map<int, std::vector<Listener>> lightListeners_;
    std::unordered_map<int, Shown> lightStateData_;
};

}  // namespace city
