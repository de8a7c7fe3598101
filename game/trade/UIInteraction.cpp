/*
 * Hangs a prompt over the thing that the local player could take. In each frame it reads
 * currentInteractable from his PlayerInteractionModule, moves itself there and shows the thing's
 * own text.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Elements.h"
#include "game/screens/KeyPrompt.h"
#include "game/trade/PlayerInteractionModule.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

// Says above a thing what it is, while the local player could take it.
class UIInteraction final : public Component {
public:
    void OnFrame() override {
        constexpr float Above = 0.5f;  // m
        KeyPrompt& prompt = *Ref(Owner().Get<KeyPrompt>());
        const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
        const auto* module = player ? player->Owner().Get<PlayerInteractionModule>() : nullptr;
        // The Situation has its say too: if it does not offer things at the moment, the prompt is
        // hidden although one is in reach.
        const bool isOffered = module && Ref(player->Owner().Get<Situation>())->Offers(Usable::Thing);
        const SceneObject* seen = isOffered ? module->currentInteractable.Get() : nullptr;
        prompt.panel->SetShown(seen != nullptr);
        // Place and text are left as they were, since the panel is hidden.
        if (!seen) return;
        Owner().SetPosition(seen->Position() + Up * Above);
        prompt.label->text = seen->Get<PlayerInteractionModule::Interactable>()->GetInfoText();
    }
};
COMPONENT(UIInteraction) {}

}  // namespace game
