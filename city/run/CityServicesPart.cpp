/*
 * Gives the city one "Services" object, which holds the binding service with its config and the
 * factory of visual effects. The config is added first, because the service has to be pointed at
 * it.
 */
#include "city/core/EntityBinding.h"
#include "city/core/VFXFactory.h"
#include "city/run/CityBuilder.h"

namespace city {

// A later part that needs binding switches it on: city.Find<EntityBindingConfigAuthoring>()->bindingAvailable = true;
CITY_PART(Services, 0) {
    constexpr std::pair<VFXType, std::string_view> Effects[] = {{VFXType::DefaultCarExplosion, "Effects/Explosion"},
                                                                {VFXType::DefaultCarSmoke, "Effects/BurningWreck"},
                                                                {VFXType::DefaultBulletSparks, "Effects/Sparks"},
                                                                {VFXType::HydrantWater, "Effects/WaterJet"}};
    SceneObject& services = city.Stage().Create("Services", &city.Root());
    auto& binding = city.Add<EntityBindingConfigAuthoring>(services);
    city.Add<EntityBindingService>(services, [&](auto& service) { service.bindingConfig = binding; });
    // Effects are registered by type. One whose template cannot be loaded is left out, and the
    // others still get their entry.
    city.Add<VFXFactory>(services, [&](auto& factory) {
        for (const auto& [type, path] : Effects) {
            if (const SceneObject* effect = Assets::LoadTemplate(path))
                factory.vfxPrefabData.Add(type, effect->Get<ParticleEffect>());
        }
    });
}

}  // namespace city
