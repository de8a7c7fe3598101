#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "city/props/Components.h"
#include "engine/entities/System.h"
#include "engine/render/MeshComponents.h"

namespace city {

namespace {

using Frames = std::span<const LightFrameEntityHolderElement>;

void MarkDamaged(EntityManager& entities, Frames frames, bool isDamaged) {
    for (const LightFrameEntityHolderElement& frame : frames)
        if (entities.Has<PropsDamagedTag>(frame.FrameEntity)) entities.Switch<PropsDamagedTag>(frame.FrameEntity, isDamaged);
}

// The frame then shows no state, so it follows any state of its handler once it is mended.
void PutOut(EntityManager& entities, Entity frame) {
    const auto* lamps = entities.TryGet<LightFrameData>(frame);
    if (!lamps) return;
    for (const Entity lamp : {lamps->GreenEntity, lamps->YellowEntity, lamps->RedEntity})
        if (entities.Has<MeshReference>(lamp)) entities.Switch<MeshReference>(lamp, false);
    entities.Edit<LightFrameHandlerStateComponent>(frame).CurrentLightState = LightState::Uninitialized;
}

}  // namespace

// A post that was knocked goes dark. The switching of lamps leaves damaged frames alone.
struct LightPropDamageSystem : System {
    Query<const LightFrameEntityHolderElement, Touch<PropsProcessDamageTag>, Touch<PropsDamagedTag>,
          On<LightPropTag, PropsProcessDamageTag>>
        posts_{Required};

    void OnUpdate() override {
        posts_.Each([&](Frames frames, Touch<PropsProcessDamageTag> process, Touch<PropsDamagedTag> damaged) {
            process.Switch(false);
            damaged.Switch(true);
            MarkDamaged(Entities(), frames, true);
            for (const LightFrameEntityHolderElement& frame : frames) PutOut(Entities(), frame.FrameEntity);
        });
    }
};
SYSTEM(LightPropDamageSystem).In<LateSimulationGroup>();

// A post that stands again gives its frames back to the switching of lamps.
struct LightPropResetSystem : System {
    Query<const LightFrameEntityHolderElement, Touch<PropsCustomResetTag>, Touch<PropsDamagedTag>,
          On<LightPropTag, PropsCustomResetTag>>
        posts_{Required};

    void OnUpdate() override {
        posts_.Each([&](Frames frames, Touch<PropsCustomResetTag> reset, Touch<PropsDamagedTag> damaged) {
            reset.Switch(false);
            damaged.Switch(false);
            MarkDamaged(Entities(), frames, false);
        });
    }
};
SYSTEM(LightPropResetSystem).In<LateEventGroup>();

}  // namespace city
