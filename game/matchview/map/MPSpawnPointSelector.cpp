#include "game/matchview/map/MPSpawnPointSelector.h"

#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/FocusKeys.h"
#include "game/character/EventBus.h"
#include "game/character/Respawner.h"
#include "game/character/SpawnPoint.h"
#include "game/match/MPConnection.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerSpawner.h"
#include "game/matchview/MiniMapHandler.h"
#include "game/matchview/menu/MPMenu.h"

namespace game {

RECORD(SpawnData) {
    field("Name", &SpawnData::Name);
    field("Grouping", &SpawnData::Grouping).Help("Of its spawn points");
    field("ReferenceSpawnPoint", &SpawnData::ReferenceSpawnPoint).Help("One of them. The zone is on offer while it is active");
}
COMPONENT(MPSpawnPointSelector) {
    using T = MPSpawnPointSelector;
    field.Base<CharacterMonitor>();
    field("hideIfNoObjectives", &T::hideIfNoObjectives);
    field("cameraRenderSize", &T::cameraRenderSize).Range(1, 10000).Unit("m").Help("From the map's middle to its upper border");
    field("mapScale", &T::mapScale);
    field("availableSpawnZones", &T::availableSpawnZones);
    field("syncRespawnerGrouping", &T::syncRespawnerGrouping).Help("The chosen zone also counts for the next respawn");
}

SCREEN(MPSpawnPointSelector) {
    const ui::Box corner = screen.Corner(ui::Corner::Bottom), plate = corner.Plate();
    corner.Get<ui::Rect>().Anchor({0.5f, 0.3f});  // above health and weapons
    corner.Get<ui::Rect>().maxSize.x = ui::Theme::Current().widestPage;
    plate.Get<ui::Layout>().across = ui::Align::Center;
    plate.Heading("Where do you want to come in?");
    const ui::Box row = plate.Row();
    self.home = row.Button("Home", "home");
    for (const SpawnData& zone : self.availableSpawnZones) self.zones.emplace_back(row.Button(zone.Name, "place"));
    self.home->isEntry = true;
    ui::FocusKeys& keys = corner.Object().Add<ui::FocusKeys>();
    keys.isInPlay = keys.isQuestion = true;
    self.panel = corner.Panel();
    self.panel->Owner().SetActive(false);
}

void MPSpawnPointSelector::OnStart() {
    CharacterMonitor::OnStart();
    home->Clicked.Add(this, [this] {
        const MPLocalPlayer* local = MPLocalPlayer::Instance();
        OnClick(local ? local->Grouping() : -1);
    });
    for (size_t i = 0; i < zones.size(); ++i)
        zones[i]->Clicked.Add(this, [this, i] { OnClick(availableSpawnZones[i].Grouping); });
}

// Without a character one has to come in somewhere; later there must be something to choose.
bool MPSpawnPointSelector::CanShowUI() const {
    const MPMaster* master = MPMaster::Instance();
    const bool hasObjectives = master && (!hideIfNoObjectives || master->gameType != MPMaster::Standard);
    return CharacterMonitor::CanShowUI() && hasObjectives &&
           (!Character() || std::ranges::any_of(availableSpawnZones, &SpawnData::IsOnOffer));
}

bool SpawnData::IsOnOffer() const { return ReferenceSpawnPoint && ReferenceSpawnPoint->IsActiveInHierarchy(); }

void MPSpawnPointSelector::OnAttachCharacter(SceneObject* character) {
    if (SceneObject* before = Character()) {
        EventBus::StopListeningOn(*before, *this, "OnDeath");
        EventBus::StopListeningOn(*before, *this, "OnRespawn");
    }
    Show(false);
    if (!character) return;
    EventBus::ListenOn(*character, *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) { Show(true); });
    EventBus::ListenOn(*character, *this, "OnRespawn", [this] { Show(false); });
}

void MPSpawnPointSelector::Show(bool isShown) {
    isShown = isShown && CanShowUI();
    panel->SetShown(isShown);
    attention_ = isShown ? Attention::Take() : Attention();
    MiniMapHandler* map = MiniMapHandler::Instance();
    if (!map || isShown == usualMap_.has_value()) return;
    map->LockCamPosition(isShown);
    if (isShown) usualMap_ = {map->cameraRenderSize, map->mapScale};
    map->cameraRenderSize = isShown ? cameraRenderSize : usualMap_->RenderSize;
    map->mapScale = isShown ? mapScale : usualMap_->Scale;
    if (!isShown) usualMap_.reset();
}

void MPSpawnPointSelector::OnClick(int grouping) {
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    Show(false);
    if (!local) return EnterMatch(grouping);
    Respawner* respawner = local->Owner().Get<Respawner>();
    if (!respawner || local->IsAlive()) return;
    const std::optional<SpawnPlacement> place = SpawnPoint::FindPlacement(&local->Owner(), grouping);
    if (!place) return;  // it comes back by itself, a little later
    if (syncRespawnerGrouping) respawner->chosenGrouping = grouping;
    respawner->Respawn(place->Position, place->Rotation, /*transformChange=*/true);
}

void MPSpawnPointSelector::EnterMatch(int grouping) {
    const MPMaster* master = MPMaster::Instance();
    const MPConnection* connection = MPConnection::Instance();
    if (!master || !connection) return;
    secondsUntilAnswer_ = 5;
    Ref(master->Owner().Get<RoomView>())
        ->Call<&MPMaster::RequestInitialSpawnInfo>(RoomTarget::MasterClient, connection->SelectedModelIndex, grouping);
}

void MPSpawnPointSelector::OnFrame() {
    if (MPMenu* menu = GetStage().FindFirst<MPMenu>(); menu && attention_.WasPressed(Key::Escape)) menu->ShowPausePanel(true);
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    const MPPlayerSpawner* spawner = MPPlayerSpawner::Instance();
    // The master client may have taken the wish along.
    secondsUntilAnswer_ -= GetStage().Time.Now().Delta;
    if (!local && spawner && !spawner->spawnOnJoin && !panel->IsShown() && secondsUntilAnswer_ <= 0) Show(true);
    Respawner* respawner = local ? local->Owner().Get<Respawner>() : nullptr;
    for (size_t i = 0; i < zones.size(); ++i) {
        const int grouping = availableSpawnZones[i].Grouping;
        const bool isOnOffer = availableSpawnZones[i].IsOnOffer();
        zones[i]->interactable = isOnOffer && panel->IsShown() && SpawnPoint::FindPlacement(Character(), grouping).has_value();
        // Who wanted to come back in a zone that is gone does so with the own team.
        if (!isOnOffer && respawner && respawner->chosenGrouping == grouping) respawner->chosenGrouping.reset();
    }
}

}  // namespace game
