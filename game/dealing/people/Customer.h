#pragma once

#include "game/dealing/dialogue/DialogueTrigger.h"
#include "game/dealing/people/StreetWalker.h"

namespace game {

// A buyer whom no sell point sends: he goes to a dealer, who may be a player, and back to where he came from.
class Customer final : public StreetWalker, public ConversationListener {
public:
    Ref<SceneObject> dealerToGoTo;  // set in a scene; else somebody calls the next one

    void InitializeCustomer(SceneObject& dealer);

    void OnConversationEnd(SceneObject& dealer) override;
    std::string_view Doing() const override;

private:
    void Begin() override;
    void ReactToShot() override { RunAway(); }
    void RunAway();
    Routine GoToDealer();
    Routine GoBack();
    Routine FleeAndGoBack();

    std::optional<Vec3> startingPos_;
    bool approachDealer_ = false;
};

}  // namespace game
