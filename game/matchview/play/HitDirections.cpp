// Shows from where the own character is hit.
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Panel.h"
#include "game/character/CharacterMonitor.h"
#include "game/character/EventBus.h"
#include "game/rig/HitArcs.h"

namespace game {

struct HitDirections final : CharacterMonitor {
    void OnAttachCharacter(SceneObject* character) override {
        if (SceneObject* before = Character()) EventBus::StopListeningOn(*before, *this, "OnHealthDamage");
        if (!character) return;
        if (!arcs_) arcs_ = Owner().Add<HitArcs>();
        EventBus::ListenOn(*character, *this, "OnHealthDamage",
                           [this, character](float, Vec3, Vec3, SceneObject* attacker, Ref<Collider>) {
                               if (attacker && attacker != character && CanShowUI()) arcs_->Show(*character, *attacker);
                           });
    }

private:
    Ref<HitArcs> arcs_;
};
COMPONENT(HitDirections) { field.Base<CharacterMonitor>(); }

}  // namespace game
