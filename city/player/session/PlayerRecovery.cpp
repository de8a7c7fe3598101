#include "city/player/CitySettingsInitializer.h"
#include "city/player/PlayerSession.h"
#include "city/run/CityBuilder.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

// A player who is left in peace gets well again, so that it is worth getting away from a fight.
class PlayerRecovery : public Component {
public:
    float secondsOfPeace = 5;
    float healthPerSecond = 8;

    void Construct(PlayerSession& playerSession) { playerSession_ = playerSession; }
    void OnFrame() override;

private:
    Ref<PlayerSession> playerSession_;
    int health_ = 0;        // in the last frame
    double woundedAt_ = 0;  // seconds of the stage's time
    float healed_ = 0;      // that does not make a whole point yet
};
COMPONENT(PlayerRecovery) {
    field.Inject<&PlayerRecovery::Construct>();
    field("secondsOfPeace", &PlayerRecovery::secondsOfPeace)
        .Range(0, 600)
        .Unit("s")
        .Help("Since the last wound, before it begins");
    field("healthPerSecond", &PlayerRecovery::healthPerSecond).Range(0, 10000).Help("0: nobody gets well");
}

void PlayerRecovery::OnFrame() {
    const CharacterSessionData* player =
        playerSession_ ? playerSession_->CurrentSessionData().CurrentSelectedPlayer() : nullptr;
    if (!player || !player->WorldNpcRef || !player->WorldNpcRef->IsAlive()) return;
    const FrameTime& time = GetStage().Time.Now();
    const int health = player->WorldNpcRef->CurrentHealth();
    if (health < std::exchange(health_, health)) woundedAt_ = time.Elapsed;
    if (health >= player->FullHealth || time.Elapsed - woundedAt_ < secondsOfPeace) return void(healed_ = 0);
    healed_ += healthPerSecond * time.Delta;
    const int points = static_cast<int>(healed_);
    if (points == 0) return;
    healed_ -= static_cast<float>(points);
    health_ = std::min(health + points, player->FullHealth);
    player->WorldNpcRef->SetHealth(health_);
}

CITY_PART(Recovery, 16) {
    if (const auto* session = city.Find<PlayerSession>(); session && CitySettingsInitializer::HasPlayer(city))
        city.Add<PlayerRecovery>(session->Owner());
}

}  // namespace city
