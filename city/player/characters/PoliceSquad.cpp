#include "city/player/PoliceSquad.h"

#include "city/core/GeneralSettings.h"
#include "city/core/SceneBootstrap.h"
#include "city/npc/ChaserController.h"
#include "city/npc/Foes.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/player/PlayerSpawn.h"
#include "city/player/band/AwayFromRoad.h"
#include "city/player/band/PlaceOutOfSight.h"
#include "city/run/CityBuilder.h"
#include "city/utility/VectorExtensions.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PoliceSquad) {
    field.Inject<&PoliceSquad::Construct>();
    field("officerId", &PoliceSquad::officerId);
    field("officers", &PoliceSquad::officers).Range(0, 200);
    field("distance", &PoliceSquad::distance).Range(0, 200).Unit("m").Help("From the player, of who comes first");
    field("farthest", &PoliceSquad::farthest).Range(0, 200).Unit("m").Help("Of who comes last");
    field("secondsBetween", &PoliceSquad::secondsBetween).Range(0, 60).Unit("s").Help("Until the next one sets out");
}

void PoliceSquad::Construct(PoliceNpcFactory* policeNpcFactory, const GeneralSettingDataSimulation& settings) {
    if (settings.BulletSupport()) policeNpcFactory_ = policeNpcFactory;
}

Vec3 PoliceSquad::WayOfComer(int turn) const {
    constexpr float GoldenAngle = 137.5f;  // each comes from another side than the last one, whatever their number
    const float share = static_cast<float>(spots_.size()) / static_cast<float>(officers);
    return AngleAxis(GoldenAngle * static_cast<float>(turn), Up) * Forward * Lerp(distance, farthest, share);
}

// At first the player looks north. So a quarter of them comes from there, before the others come from all sides.
static void SortByView(std::vector<RigidTransform>& spots, const Vec3& player) {
    if (spots.empty()) return;
    const auto ahead = [&](const RigidTransform& spot) { return Dot(Normalized(Flat(spot.Position - player)), Forward); };
    std::vector<float> all;
    for (const RigidTransform& spot : spots) all.push_back(ahead(spot));
    std::ranges::sort(all, std::greater());
    const float least = all[all.size() / 4];
    std::ranges::stable_partition(spots, [&](const RigidTransform& spot) { return ahead(spot) >= least; });
}

void PoliceSquad::FindSpots(CityBuilder& city, const Vec3& player) {
    constexpr Vec2 Room{1, 1};
    constexpr float Within = 8;  // metres: or they would stand on the next pavement, which may be the player's own
    for (int turn = 0; std::ssize(spots_) < officers && turn < 10 * officers; ++turn) {
        const Vec3 near = player + WayOfComer(turn);
        if (const std::optional<Spot> spot = city.TakeSpot({.Size = Room, .Near = near, .Within = Within}))
            spots_.push_back({spot->Position, spot->Rotation});
    }
    SortByView(spots_, player);
}

void PoliceSquad::OnStart() {
    player_ = GetStage().FindFirst<PlayerActorTracker>();
    if (auto* bootstrap = GetStage().FindFirst<CityBootstrapBase>()) bootstrap->OnComplete.Add(this, [this] { Attack(); });
    ChaserController::OnStartShooting->Add(this, [this] {
        if (hasCome_ && Standing() == 0 && GetStage().Time.Now().Elapsed > peaceUntil_) ComeAgain();
    });
}

void PoliceSquad::ComeAgain() {
    const SceneObject* actor = player_ ? player_->Actor() : nullptr;
    if (!actor) return;
    const Vec3 player = actor->Position();
    spots_.clear();
    for (int turn = 0; std::ssize(spots_) < officers && turn < 2 * officers; ++turn) {
        const Vec3 way = WayOfComer(turn);
        if (const std::optional<Vec3> place = FindPlaceOutOfSight(player, player + way, Length(way)))
            spots_.push_back({*place, LookRotation(-way)});
    }
    Attack();
}

void PoliceSquad::Attack() {
    if (!policeNpcFactory_) return;
    isLastShakenOff_ = false;
    double setsOut = GetStage().Time.Now().Elapsed;
    for (const RigidTransform& spot : spots_) {
        SceneObject* object = policeNpcFactory_->Get(officerId, spot.Position, spot.Rotation);
        auto* officer = object ? object->Get<EnemyNpcBehaviourEntity>() : nullptr;
        if (!officer) continue;
        officer->Initialize(spot.Position, /*localSpawnIndex=*/-1);
        squad_.push_back({officer, setsOut, setsOut});
        setsOut += secondsBetween;
    }
    hasCome_ = !squad_.empty();
    auto* band = GetStage().FindFirst<PlayerSession>();
    if (hasCome_ && band) band->SwitchWeaponHidedState(/*isHided=*/false);  // it sees them come
}

int PoliceSquad::Standing() const {
    return static_cast<int>(std::ranges::count_if(squad_, [](const Officer& one) { return one.Who && one.Who->IsAlive(); }));
}

const SceneObject* PoliceSquad::Nearest(const Vec3& from) const {
    std::vector<const SceneObject*> standing;
    for (const Officer& one : squad_)
        if (one.Who && one.Who->IsAlive()) standing.push_back(&one.Who->Owner());
    return VectorExtensions::FindClosestTarget(standing, from);
}

// Each for himself, as police cars do.
void PoliceSquad::LetGoOfPlayer() {
    constexpr float Near = 45;       // metres
    constexpr double Patience = 30;  // seconds, in which a car could bring them to whoever stands less than some 240 m away
    const double now = GetStage().Time.Now().Elapsed;
    const SceneObject* player = player_ ? player_->Actor() : nullptr;
    int left = 0;
    for (Officer& one : squad_) {
        if (!one.Who->IsAlive()) continue;
        const Vec3 place = one.Who->Owner().Position();
        if (!player || Distance(place, player->Position()) < Near || now < one.SetsOut) one.WasNearAt = now;
        if (now - one.WasNearAt < Patience || IsPersonSeen(place)) {
            ++left;
            continue;
        }
        ++shakenOff_;
        isLastShakenOff_ = true;
        one.Who->DestroyEntity();
    }
    if (left > 0) isLastShakenOff_ = false;
}

// Whoever is left standing in a lane when the fight ends would hold up the traffic for good.
static void SetInCombat(EnemyNpcBehaviourEntity& officer, bool fights) {
    officer.SetInCombat(fights);
    const Vec3 place = officer.Owner().Position();
    if (fights) officer.ResetCustomTarget();
    else if (officer.IsAlive() && IsOnRoad(place)) officer.SetCustomTarget(AwayFromRoad(place));
}

void PoliceSquad::OnFrame() {
    // Whose body is gone may be somebody else's soon.
    std::erase_if(squad_, [](const Officer& one) { return !one.Who || !one.Who->HasEntity(); });
    if (squad_.empty()) return;
    const bool hasFoe = !FoesOfPolice<>(World::Default().Entities()).IsEmpty();
    const double now = GetStage().Time.Now().Elapsed;
    if (Standing() > 0) peaceUntil_ = now + ChaserController::SecondsOfPeace;
    if (hasFoe) LetGoOfPlayer();
    for (const Officer& one : squad_)
        if (const bool fights = hasFoe && now >= one.SetsOut; one.Who->InCombat() != fights) SetInCombat(*one.Who, fights);
}

CITY_PART(PoliceSquad, 19) {
    auto* squad = city.Find<PoliceSquad>();
    const auto* player = city.Find<PlayerCitySpawnController>();
    if (!squad || !player || !player->spawnPoint) return;
    squad->FindSpots(city, player->spawnPoint->Position());
    city.Add<PoliceSquadPresenter>(squad->Owner());
}

}  // namespace city
