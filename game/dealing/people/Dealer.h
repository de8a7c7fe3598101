#pragma once

#include "game/dealing/dialogue/DialogueTrigger.h"
#include "game/dealing/people/StreetWalker.h"

namespace game {

// A dealer who walks up to a player, talks to him, and then hangs about at the scene's "LoiterArea".
class Dealer final : public StreetWalker, public ConversationListener {
public:
    void InitializeDealer(SceneObject& player);

    void OnConversationEnd(SceneObject& /*player*/) override { player_ = nullptr; }
    std::string_view Doing() const override { return player_ ? "Deals" : "Loiters"; }

private:
    void Begin() override { Do(Approach()); }
    void ReactToShot() override { Do(Return()); }
    bool FleesOnlyWhenHit() const override { return true; }
    Routine Approach();
    Routine Return();

    Ref<SceneObject> player_;  // until they have talked
};

}  // namespace game
