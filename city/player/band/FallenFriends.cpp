/*
 * Remembers who of the band has died and later spawns them again near the player. NoteFallen
 * collects the dead in `fallen_`, CallBack moves them to `called_` and clears their bodies away,
 * and OnFrame then brings them back from the front of that queue. What ties the steps together is
 * the index into the session's band, so that order must not change between a death and the return.
 */
#include "city/player/band/FallenFriends.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/HybridEntity.h"
#include "city/npc/CarSlots.h"
#include "city/npc/Components.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/Components.h"
#include "city/player/PlayerActor.h"
#include "city/player/band/PlaceOutOfSight.h"
#include "city/player/spawn/Spawners.h"
#include "city/run/CityBuilder.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(FallenFriends) { field.Inject<&FallenFriends::Construct>(); }

void FallenFriends::Construct(PlayerSession& session, PlayerActorTracker& tracker, IPlayerMobNpcFactory* factory) {
    session_ = session;
    tracker_ = tracker;
    factory_ = factory;
}

// A friend who comes back must not lie there as well. The body may be gone, or be somebody else's by now.
static void ClearAway(SceneObject* body) {
    const auto* npc = body && body->IsActive() ? body->Get<NpcBehaviourBase>() : nullptr;
    if (npc && !npc->IsAlive()) ObjectPoolHelper::ReturnToPool(*body);
}

std::vector<std::string> FallenFriends::CallBack() {
    std::vector<std::string> names;
    // The list is emptied before the loop, so a second call finds nobody to queue twice.
    for (Fallen& one : std::exchange(fallen_, {})) {
        ClearAway(one.Body.Get());
        // The name is copied before the record is moved away below.
        names.push_back(one.NpcId);
        called_.push_back(std::move(one));
    }
    return names;
}

// The body goes back to its pool soon, and may then be somebody else's.
void FallenFriends::NoteFallen() {
    auto& band = session_->CurrentSessionData().TotalCharaterData;
    // Entry 0 is passed over, so a noted index is at least 1.
    for (size_t i = 1; i < band.size(); ++i) {
        const NpcBehaviourBase* npc = band[i].WorldNpcRef.Get();
        if (!npc || npc->IsAlive()) continue;
        fallen_.push_back({static_cast<int>(i), npc->Owner().Get<INpcIDProvider>()->ID(), npc->Owner()});
        // Unlinking comes last, because the line above still reads the NPC. If the link stayed, he
        // would be noted again in the next frame.
        session_->UnlinkNpc(band[i]);
    }
}

// One by one, since all find the same corner.
void FallenFriends::OnFrame() {
    constexpr double SecondsBetweenLooks = 0.5;
    constexpr float Standing = 3;  // m/s: nobody gets into a car that is faster
    if (!session_) return;
    // This comes before the checks for a player and for the time, so no death waits for them.
    NoteFallen();
    const double now = GetStage().Time.Now().Elapsed;
    const SceneObject* player = tracker_->Actor();
    const auto* actor = player ? player->Get<PlayerActor>() : nullptr;
    if (called_.empty() || !actor || now < nextLook_) return;
    // The time is set before the attempt, so a failed search also waits half a second.
    nextLook_ = now + SecondsBetweenLooks;
    // Speed matters only in a car: a player who runs on foot holds nobody back.
    const bool drivesOn = actor->CarSlots() && Length(actor->Velocity()) >= Standing;
    // Whoever finds no corner stays at the front, and the others wait behind him.
    if (!drivesOn && BringBack(called_.front(), *player)) called_.erase(called_.begin());
}

bool FallenFriends::BringBack(const Fallen& one, const SceneObject& player) {
    constexpr float ComesFrom = 20;  // metres
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    const Vec3 place = player.Position(), ahead = camera ? Flat(camera->Owner().Forward()) : Forward;
    // The second point lies behind the player as the camera looks, so the search begins on that
    // side.
    const std::optional<Vec3> corner = FindPlaceOutOfSight(place, place - ahead, ComesFrom);
    if (!corner) return false;
    CharacterSessionData& character = session_->CurrentSessionData().TotalCharaterData[static_cast<size_t>(one.Index)];
    session_->RestoreCharacter(character);
    // The name is set after the restore, so whatever that leaves in the field is replaced by his
    // own.
    character.NpcId = one.NpcId;
    const SceneObject* object = SpawnOnFoot(*session_, factory_, one.Index, {*corner, LookRotation(Flat(place - *corner))});
    const Entity body = object ? EntityOf(*object) : Entity();
    // If nothing was spawned he leaves the queue all the same. With a player on foot there is no
    // car to send him to.
    if (!body || !player.Get<CarSlots>()) return true;
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    entities.Edit<PlayerMobNpcComponent>(body).TargetCarEntity = tracker_->PlayerEntity();
    // With this tag MobEnterCarSystem takes over and walks him to the car.
    entities.Add<NpcShouldEnterCarTag>(body);
    return true;
}

CITY_PART(FallenFriends, 17) {
    if (const auto* session = city.Find<PlayerSession>(); session && CitySettingsInitializer::HasPlayer(city))
        city.Add<FallenFriends>(session->Owner());
}

}  // namespace city
