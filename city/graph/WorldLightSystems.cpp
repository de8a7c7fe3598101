/*
 * Keeps the lamps of the world's traffic lights in step with the state that their handlers are in.
 * One system compares that state with the one a frame last showed and switches on
 * LightHandlerStateUpdateTag where they differ. The other works only on tagged frames: it takes
 * the tag off, records the new state and turns the lamp meshes on or off. Both get the state from
 * the same function, so they agree on what a frame should show.
 */
#include "city/core/Groups.h"
#include "city/graph/LightCycle.h"
#include "engine/entities/System.h"
#include "engine/render/MeshComponents.h"

namespace city {
namespace {

struct Lamps {
    bool Red = false, Yellow = false, Green = false;
};
// Without a yellow lamp, all that is not green shows as red, so Yellow gives {Red}. With one,
// RedYellow lights both Red and Yellow.
Lamps LampsOf(LightState state, bool hasYellow) {
    if (state == LightState::Green) return {.Green = true};
    if (!hasYellow) return {.Red = true};
    return {.Red = state == LightState::Red || state == LightState::RedYellow,
            .Yellow = state == LightState::Yellow || state == LightState::RedYellow};
}

}  // namespace

struct LightHandlerSwitchSystem;

// Uninitialized when the frame has lost its handler.
static LightState StateFor(const EntityManager& entities, const LightFrameData& frame, Entity light) {
    if (frame.IsForPeople) return LightCycle::StateForPeople(entities, light);
    const auto* handler = entities.TryGet<LightHandlerComponent>(light);
    return handler ? handler->State : LightState::Uninitialized;
}

// Marks the frames that do not show what their handler says.
struct WorldLightListenerSystem : System {
    Query<const LightFrameData, const LightFrameHandlerEntityComponent, const LightFrameHandlerStateComponent,
          Touch<LightHandlerStateUpdateTag>, Off<LightHandlerStateUpdateTag>>
        frames_{Required};
    // In most frames no light switches, and no frame appears.
    Query<On<LightHandlerComponent>, Changed<LightHandlerComponent>> switched_;
    Query<On<LightFrameHandlerStateComponent>, Changed<LightFrameHandlerStateComponent>> touched_;

    void OnUpdate() override {
        // A frame can fall out of step from either side, by its handler or by its own shown state,
        // so both are watched.
        if (switched_.IsEmpty() && touched_.IsEmpty()) return;
        frames_.Parallel([&](const LightFrameData& lamps, const LightFrameHandlerEntityComponent& follows,
                             const LightFrameHandlerStateComponent& shown, Touch<LightHandlerStateUpdateTag> update) {
            const LightState state = StateFor(Entities(), lamps, follows.RelatedEntityHandler);
            // This only ever sets the mark. A frame without a handler state is not marked and
            // keeps its lamps as they are.
            if (state != LightState::Uninitialized && state != shown.CurrentLightState) update.Switch(true);
        });
    }
};
SYSTEM(WorldLightListenerSystem).In<SimulationGroup>().After<LightHandlerSwitchSystem>().WithWorld();

// Switches the lamps of marked frames. Damaged ones keep their mark until they are mended.
struct WorldLightSwitchSystem : System {
    Query<const LightFrameData, const LightFrameHandlerEntityComponent, LightFrameHandlerStateComponent,
          Touch<LightHandlerStateUpdateTag>, On<LightHandlerStateUpdateTag>, NotOn<PropsDamagedTag>>
        frames_{Required};

    void OnUpdate() override {
        frames_.Each([&](const LightFrameData& lamps, const LightFrameHandlerEntityComponent& follows,
                         LightFrameHandlerStateComponent& shown, Touch<LightHandlerStateUpdateTag> update) {
            // Cleared before the early return, or a frame that lost its handler would come back at
            // each update.
            update.Switch(false);
            // Read afresh, since a frame that was damaged for long may have been marked for a
            // state that is over.
            const LightState state = StateFor(Entities(), lamps, follows.RelatedEntityHandler);
            if (state == LightState::Uninitialized) return;
            // Without this record the listener would find the same difference again.
            shown.CurrentLightState = state;
            const Lamps lit = LampsOf(state, static_cast<bool>(lamps.YellowEntity));
            Switch(lamps.RedEntity, lit.Red);
            Switch(lamps.YellowEntity, lit.Yellow);
            Switch(lamps.GreenEntity, lit.Green);
        });
    }
    void Switch(Entity lamp, bool on) {
        if (Entities().Has<MeshReference>(lamp)) Entities().Switch<MeshReference>(lamp, on);
    }
};
SYSTEM(WorldLightSwitchSystem).In<MainThreadInitGroup>().WithWorld();

}  // namespace city
