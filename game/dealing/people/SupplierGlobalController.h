#pragma once

#include "game/dealing/dialogue/DialogueTrigger.h"

namespace game {

// A supplier whom players ask for more. Any of them may: what one buys is between him and his own peer.
class SupplierGlobalController final : public Component, public ConversationListener {
public:
    Ref<SceneObject> player;       // who asked last
    Ref<SceneObject> TalkTrigger;  // through which players speak to him
    int32_t cost = 20;

    void Welcome(SceneObject& customer);  // decides what he will talk about with this player
    void AskForStock(SceneObject& asking);

    void OnConversationStart(SceneObject& other) override;
    void OnConversationEnd(SceneObject& other) override;
    void OnStart() override;
};

}  // namespace game
