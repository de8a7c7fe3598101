#include "city/core/Trackers.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/PlayerSession.h"
#include "city/run/CityBuilder.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

// Whoever is left in peace gets well again, the player and each of the band, so that it is worth getting away from a fight.
// Nobody is in peace in a car that stands and burns.
class PlayerRecovery : public Component {
public:
    float secondsOfPeace = 5;
    float healthPerSecond = 8;

    void Construct(PlayerSession& playerSession) { playerSession_ = playerSession; }
    void OnFrame() override;

private:
    struct Patient {
        int Health = 0;        // in the last frame
        double WoundedAt = 0;  // seconds of the stage's time
        float Healed = 0;      // that does not make a whole point yet
    };
    void Heal(Patient& patient, const CharacterSessionData& character, float perSecond) const;
    bool SitsInFire() const;

    Ref<PlayerSession> playerSession_;
    std::vector<Patient> patients_;  // in the order of the session
};
COMPONENT(PlayerRecovery) {
    field.Inject<&PlayerRecovery::Construct>();
    field("secondsOfPeace", &PlayerRecovery::secondsOfPeace)
        .Range(0, 600)
        .Unit("s")
        .Help("Since the last wound, before it begins");
    field("healthPerSecond", &PlayerRecovery::healthPerSecond)
        .Range(0, 10000)
        .Help("Of the player. The others of the band are well after the same time. 0: nobody gets well");
}

bool PlayerRecovery::SitsInFire() const {
    const World* world = World::FindDefault();
    const Entity car = playerSession_->LastCar;
    return world && world->Entities().Exists(car) && world->Entities().Has<PlayerTag>(car) &&
           StandsInFlames(world->Entities(), car);
}

void PlayerRecovery::OnFrame() {
    const CharacterSessionData* player =
        playerSession_ ? playerSession_->CurrentSessionData().CurrentSelectedPlayer() : nullptr;
    if (!player || player->FullHealth <= 0) return;
    const float share = healthPerSecond / static_cast<float>(player->FullHealth);
    const auto& band = playerSession_->CurrentSessionData().TotalCharaterData;
    patients_.resize(band.size());
    if (SitsInFire())
        for (Patient& patient : patients_) patient.WoundedAt = GetStage().Time.Now().Elapsed;
    for (size_t i = 0; i < band.size(); ++i) Heal(patients_[i], band[i], share * static_cast<float>(band[i].FullHealth));
}

void PlayerRecovery::Heal(Patient& patient, const CharacterSessionData& character, float perSecond) const {
    if (!character.WorldNpcRef || !character.WorldNpcRef->IsAlive()) return;
    const FrameTime& time = GetStage().Time.Now();
    const int health = character.WorldNpcRef->CurrentHealth();
    if (health < std::exchange(patient.Health, health)) patient.WoundedAt = time.Elapsed;
    if (health >= character.FullHealth || time.Elapsed - patient.WoundedAt < secondsOfPeace) return void(patient.Healed = 0);
    patient.Healed += perSecond * time.Delta;
    const int points = static_cast<int>(patient.Healed);
    if (points == 0) return;
    patient.Healed -= static_cast<float>(points);
    patient.Health = std::min(health + points, character.FullHealth);
    character.WorldNpcRef->SetHealth(patient.Health);
}

CITY_PART(Recovery, 16) {
    if (const auto* session = city.Find<PlayerSession>(); session && CitySettingsInitializer::HasPlayer(city))
        city.Add<PlayerRecovery>(session->Owner());
}

}  // namespace city
