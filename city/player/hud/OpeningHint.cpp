/*
 * Gathers the opening advice of a scene into one message and hands it to the screen once.
 * Construct receives the tracker, the session and the screen, and OnFrame then polls until the
 * tracker has an actor. The message joins the advice that fits the player's chances, the scene's
 * own text and the hints of the enabled doors, in that order.
 */
#include "city/player/Advice.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/player/triggers/LevelTriggers.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

static constexpr Advice OnCars[] = {
    {"Drive where you like.", Chance::InCar},
    {"You can change into any other car.", Chance::InCar | Chance::TakeCars},
    {"Walk up to any car and get in.", Chance::TakeCars, Chance::InCar},
};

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
        // Comes before the checks below, so that a camera actor or a player who has a spawn place
        // ends the polling too, and not only a hint that was told.
        SetEnabled(false);
        const auto* actor = player->Get<PlayerActor>();
        const bool isBack = session_->SpawnPlace().has_value();
        if (!actor || actor->IsCamera() || isBack) return;
        std::string hint = TextOf(OnCars, ChancesOfPlayer(GetStage()));
        // The space goes only between sentences: without car advice, "A." and then "B." give "A.
        // B.", with no blank in front.
        const auto add = [&](const std::string& sentence) {
            if (!sentence.empty()) hint += (hint.empty() ? "" : " ") + sentence;
        };
        add(text);
        for (const HouseDoor* door : GetStage().FindAll<HouseDoor>())
            if (door->Enabled()) add(door->hint);
        if (!hint.empty()) screen_->Tell(std::move(hint));
    }

private:
    Ref<PlayerActorTracker> tracker_;
    Ref<PlayerSession> session_;
    Ref<UIManagerCity> screen_;
};
COMPONENT(OpeningHint) {
    field.Inject<&OpeningHint::Construct>();
    field("text", &OpeningHint::text)
        .Help("What else there is to do here than drive, with any settings. Not for who comes back through a door");
}

}  // namespace city
