#include "city/core/Groups.h"
#include "city/core/VFXFactory.h"
#include "city/graph/Components.h"
#include "city/props/Components.h"
#include "engine/entities/System.h"

namespace city {

// A hydrant that was knocked leaves a jet of water where it stood.
struct HydrantPropDamageSystem : System {
    Query<On<HydrantTag, PropsProcessDamageTag, PropsComponent, PropsVFXData>, Off<PropsDamagedTag>> hydrants_{Required};

    void OnUpdate() override {
        EntityManager& entities = Entities();
        for (const Entity hydrant : hydrants_.Snapshot()) {
            entities.Switch<PropsProcessDamageTag>(hydrant, false);
            entities.Switch<PropsDamagedTag>(hydrant, true);
            // One without the custom reset still has the water of the last time.
            if (!entities.Exists(entities.Get<PropsVFXData>(hydrant).RelatedEntity)) Spray(hydrant);
        }
    }

    void Spray(Entity hydrant) {
        EntityManager& entities = Entities();
        VFXFactory* factory = VFXFactory::Instance();
        VFXBehaviour* effect = factory ? factory->GetVFX(entities.Get<PropsVFXData>(hydrant).VFXType) : nullptr;
        if (!effect) return;
        const Vec3 pipe = entities.Get<PropsComponent>(hydrant).InitialPosition;
        const Entity water = entities.Create(LocalToWorld{.Position = pipe}, PropsVFXSource{hydrant});
        entities.Edit<PropsVFXData>(hydrant).RelatedEntity = water;
        effect->Play(water, /*duration=*/INFINITY, /*offset=*/Zero);
    }
};
SYSTEM(HydrantPropDamageSystem).In<StructuralSystemGroup>();

// The water stops when its hydrant stands again ...
struct HydrantPropResetSystem : System {
    Query<On<HydrantTag, PropsCustomResetTag, PropsVFXData>> hydrants_{Required};

    void OnUpdate() override {
        EntityManager& entities = Entities();
        for (const Entity hydrant : hydrants_.Snapshot()) {
            entities.Destroy(std::exchange(entities.Edit<PropsVFXData>(hydrant).RelatedEntity, {}));
            entities.Switch<PropsCustomResetTag>(hydrant, false);
            entities.Switch<PropsDamagedTag>(hydrant, false);
        }
    }
};
SYSTEM(HydrantPropResetSystem).In<DestroyGroup>();

// ... or is gone, with its section for example.
struct HydrantWaterCleanupSystem : System {
    Query<const PropsVFXSource> waters_{Required};

    void OnUpdate() override {
        for (const Entity water : waters_.Snapshot())
            if (!Entities().Exists(Entities().Get<PropsVFXSource>(water).Prop)) Entities().Destroy(water);
    }
};
SYSTEM(HydrantWaterCleanupSystem).In<DestroyGroup>().After<HydrantPropResetSystem>();

}  // namespace city
