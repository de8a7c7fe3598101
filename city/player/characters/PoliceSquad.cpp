#include "city/player/PoliceSquad.h"

#include "city/core/SceneBootstrap.h"
#include "city/npc/Foes.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/PlayerSpawn.h"
#include "city/run/CityBuilder.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PoliceSquad) {
    field.Inject<&PoliceSquad::Construct>();
    field("officerId", &PoliceSquad::officerId);
    field("officers", &PoliceSquad::officers).Range(0, 200);
    field("distance", &PoliceSquad::distance).Range(0, 200).Unit("m").Help("From the player, of who comes first");
    field("farthest", &PoliceSquad::farthest).Range(0, 200).Unit("m").Help("Of who comes last");
}

void PoliceSquad::FindSpots(CityBuilder& city, const Vec3& player) {
    constexpr Vec2 Room{1, 1};
    constexpr float GoldenAngle = 137.5f;  // each comes from another side than the last one, whatever their number
    constexpr float Within = 8;            // metres: or they would stand on the next pavement, which may be the player's own
    for (int turn = 0; std::ssize(spots_) < officers && turn < 10 * officers; ++turn) {
        const float share = static_cast<float>(spots_.size()) / static_cast<float>(officers);
        const Vec3 way = AngleAxis(GoldenAngle * static_cast<float>(turn), Up) * Forward * Lerp(distance, farthest, share);
        if (const std::optional<Spot> spot = city.TakeSpot({.Size = Room, .Near = player + way, .Within = Within}))
            spots_.push_back({spot->Position, spot->Rotation});
    }
}

void PoliceSquad::OnStart() {
    if (auto* bootstrap = GetStage().FindFirst<CityBootstrapBase>()) bootstrap->OnComplete.Add(this, [this] { Attack(); });
}

void PoliceSquad::Attack() {
    if (!policeNpcFactory_) return;
    for (const RigidTransform& spot : spots_) {
        SceneObject* object = policeNpcFactory_->Get(officerId, spot.Position, spot.Rotation);
        auto* officer = object ? object->Get<EnemyNpcBehaviourEntity>() : nullptr;
        if (!officer) continue;
        officer->Initialize(spot.Position, /*localSpawnIndex=*/-1);
        officer->SetInCombat(true);
        squad_.push_back(officer);
    }
}

void PoliceSquad::OnFrame() {
    // Whose body is gone may be somebody else's soon.
    std::erase_if(squad_, [](const auto& officer) { return !officer || !officer->HasEntity(); });
    if (squad_.empty()) return;
    const bool hasFoe = !FoesOfPolice<>(World::Default().Entities()).IsEmpty();
    for (const Ref<EnemyNpcBehaviourEntity>& officer : squad_)
        if (officer->InCombat() != hasFoe) officer->SetInCombat(hasFoe);
}

CITY_PART(PoliceSquad, 19) {
    auto* squad = city.Find<PoliceSquad>();
    const auto* player = city.Find<PlayerCitySpawnController>();
    if (squad && player && player->spawnPoint) squad->FindSpots(city, player->spawnPoint->Position());
}

}  // namespace city
