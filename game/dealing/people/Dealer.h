#pragma once

#include "game/dealing/dialogue/DialogueTrigger.h"
#include "game/dealing/people/StreetWalker.h"

namespace game {

// A dealer who walks up to a player, talks to him, and then hangs about at the scene's "LoiterArea".
class Dealer final : public StreetWalker, public ConversationListener {
public:
    void InitializeDealer(SceneObject& player);

    void OnConversationStart(SceneObject& /*player*/) override { talking_ = true; }
    void OnConversationEnd(SceneObject& /*player*/) override { talking_ = false; }
    std::string_view Doing() const override { return player_ ? "Deals" : "Loiters"; }

private:
    void Begin() override {}
    void ReactToShot() override { Do(Return()); }
    Routine Approach();
    Routine Return();

    Ref<SceneObject> player_;
    bool talking_ = false;
};

}  // namespace game
