#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "engine/scene/Describe.h"

namespace city {

// In the scene of a city: tells a new player what there is to do.
class OpeningHint : public Component {
public:
    std::string text;

    void Construct(PlayerActorTracker& tracker, PlayerSession& session, UIManagerCity& screen) {
        tracker_ = tracker;
        session_ = session;
        screen_ = screen;
    }
    void OnFrame() override {
        const SceneObject* player = tracker_ ? tracker_->Actor() : nullptr;
        if (!player) return;
        SetEnabled(false);
        const auto* actor = player->Get<PlayerActor>();
        const bool isBack = session_->SpawnPlace().has_value();
        if (actor && !actor->IsCamera() && !isBack) screen_->Tell(text);
    }

private:
    Ref<PlayerActorTracker> tracker_;
    Ref<PlayerSession> session_;
    Ref<UIManagerCity> screen_;
};
COMPONENT(OpeningHint) {
    field.Inject<&OpeningHint::Construct>();
    field("text", &OpeningHint::text).Help("Shown for some seconds, but not to who comes back through a door");
}

}  // namespace city
