/*
 * Runs the menu before a match and the pause within it: the player picks a character, map, mode
 * and name, and then joins a match or leaves. A choice of map or mode is raised as an event and
 * shown by the menu's own listener, so one that comes from elsewhere takes the same path. Indexes
 * into the lists are kept here and in the settings, and modeIndex_ is valid only after
 * InitGameModes has run. Joining others goes through TakeName first, from the connect button as
 * well as from the list of matches. OnFrame handles Escape, notices the return from a match and
 * refreshes the status and the buttons.
 */
#include "game/matchview/menu/MPMenu.h"

#include "engine/base/Log.h"
#include "engine/render/Text.h"
#include "engine/scene/Application.h"
#include "engine/scene/DestroyChildren.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "engine/ui/PictureControls.h"
#include "game/character/CharacterInventory.h"
#include "game/character/CharacterModels.h"
#include "game/character/CharacterWeapon.h"
#include "game/character/EventBus.h"
#include "game/match/GameModes.h"
#include "game/match/MPConnection.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayerSpawner.h"
#include "game/match/SettingsManager.h"
#include "game/matchview/chat/MPChatInput.h"
#include "game/matchview/chat/MPGameChat.h"
#include "game/matchview/menu/RoomRow.h"
#include "game/screens/FriendsNote.h"
#include "game/screens/PlayerText.h"

namespace game {

using namespace SettingsManager;

namespace {

MPConnection& Connection() { return *Ref(MPConnection::Instance()); }

// The next one in that direction that can be chosen, around the end.
template <typename Choice>
int Step(const std::vector<Choice>& choices, int index, bool forward, std::string_view whenNone) {
    const int count = static_cast<int>(choices.size());
    for (int tries = 0; tries < count; ++tries) {
        // Going back adds count - 1 so that the index never turns negative: of 4 choices, 0 goes
        // to (0 + 3) % 4 = 3. The last try is the starting index itself, so a single active choice
        // is found again.
        index = (index + (forward ? 1 : count - 1)) % count;
        if (choices[index].Active) return index;
    }
    Log::Warning("{}", whenNone);
    // Also the answer for an empty list, so the caller has to check for that before it uses the
    // index.
    return 0;
}

template <typename Choice>
size_t CountActive(const std::vector<Choice>& choices) {
    return std::ranges::count(choices, true, &Choice::Active);
}

// Of the template of all characters.
template <typename Part>
const Part* PartOfCharacter() {
    const MPPlayerSpawner* spawner = MPPlayerSpawner::Instance();
    return spawner && spawner->defaultCharacter ? spawner->defaultCharacter->Get<Part>() : nullptr;
}

// Model 0 stands in both when there is no character template and when the template does not know
// this look.
int32_t ModelOf(const CharacterStartData& character) {
    const auto* looks = PartOfCharacter<CharacterModels>();
    return looks ? looks->IndexOf(character.Thumbnail.Get()).value_or(0) : 0;
}

// The weapons of a loadout with their rounds, as the menu names them.
std::string WeaponsOf(int loadout) {
    const auto* inventory = PartOfCharacter<CharacterInventory>();
    if (!inventory) return {};
    // Any number outside the list, such as -1, means the default loadout.
    const bool isDefault = loadout < 0 || loadout >= std::ssize(inventory->loadouts);
    const std::vector<ItemAmount>& items = isDefault ? inventory->defaultLoadout : inventory->loadouts[loadout].Items;
    std::string names;
    for (const ItemAmount& entry : items) {
        const auto* weapon = dynamic_cast<const CharacterWeapon*>(entry.Item.Get());
        if (!weapon) continue;
        // Rounds are an entry of their own in the same list, and the first that matches gives the
        // number. A weapon without such an entry is named without one.
        const auto rounds = std::ranges::find(items, weapon->rounds, &ItemAmount::Item);
        names += (names.empty() ? "" : ", ") + weapon->displayName;
        if (rounds != items.end()) names += fmt::format(" {}", rounds->Amount);
    }
    return names;
}

// What was chosen when there was more to choose from.
int ClampStored(const NumberSetting& setting, size_t count) {
    // The inner max keeps the upper bound at 0 or more, as std::clamp must not get one below the
    // lower. With 3 choices a stored 7 becomes 2 and is written back; with none it becomes 0.
    const int stored = setting.Get(), index = std::clamp(stored, 0, std::max(static_cast<int>(count) - 1, 0));
    if (index != stored) setting.Set(index);
    return index;
}

}  // namespace

bool MPMenu::IsInMenu() const {
    const GameModes* modes = GameModes::Instance();
    return modes && GetStage().ActiveScene().Name() == modes->MenuScene();
}

void MPMenu::OnCreate() {
    AddListeners();
    EventBus::Listen(*this, "InitGameModes", [this](MPMaster*) { InitGameModes(); });
    EventBus::Listen(*this, "OnMatchEnd", [this] { ExitToMenu(); });
    EventBus::Listen(*this, "DisableMultiplayerGUI", [this] { Owner().SetActive(false); });
    EventBus::Listen(*this, "OnRoomListUpdate", [this] {
        ShowRooms();
        ShowMatchOfOthers();
    });
    // The event is heard for other players too, but only the local one gets the loadout chosen
    // here. The inventory is found even while it is inactive.
    EventBus::Listen(*this, "OnPlayerEnteredRoom", [this](RoomPlayer* player, SceneObject* own) {
        auto* inventory = own->GetInChildren<CharacterInventory>(/*includeInactive=*/true);
        if (player->IsLocal() && inventory) inventory->ChooseLoadout(ChosenLoadout());
    });
    EventBus::Listen(*this, "OnSelectMap", [this](const std::string&, const std::string& scene) { ShowMap(scene); });
    EventBus::Listen(*this, "OnSelectGameMode", [this](const std::string& chosen) { ShowGameMode(chosen); });
    EventBus::Listen(*this, "OnSetPlayerName", [this](const std::string& chosen) {
        name->SetText(AsName(chosen));
        // IsNameless reads the field, so the text has to be set before this. An emptied field
        // still counts as nameless.
        if (IsNameless()) name->SetText({});  // the default name would look like one that will do
    });
    name->mostLetters = 32;
    if (MPGameChat* chat = MPGameChat::Instance()) chat->SetEnabled(allowTextChat);
    // Raised only now, when the listener above is in place, so that the stored name gets into the
    // field. The character can be shown at once as well, while map and mode wait for
    // InitGameModes.
    EventBus::Raise("OnSetPlayerName", PlayerName.Get());
    characterIndex_ = StoredCharacter();
    SelectCharacter();
}

void MPMenu::AddListeners() {
    const auto listen = [this](const Ref<ui::Button>& button, void (MPMenu::*act)()) {
        button->Clicked.Add(this, [this, act] { (this->*act)(); });
    };
    const auto listenTo = [this](const Ref<ui::Button>& button, void (MPMenu::*act)(bool), bool argument) {
        button->Clicked.Add(this, [this, act, argument] { (this->*act)(argument); });
    };
    const auto listenToCard = [&](const ChoiceCard& card, void (MPMenu::*change)(bool forward)) {
        listenTo(card.Previous, change, false);
        listenTo(card.Next, change, true);
    };
    listenToCard(character, &MPMenu::OnClickChangeCharacter);
    listenToCard(map, &MPMenu::OnClickChangeMap);
    listenToCard(mode, &MPMenu::OnClickGameMode);
    listen(connect, &MPMenu::OnClickFindMatch);
    alone->Clicked.Add(this, [this] {  // with friends he is one who waits for them, and may roam about meanwhile
        // This compares the order of the states: whatever comes after ClientCreated counts as
        // being connected.
        const bool hasFriends = SharesServer("rooms") && RoomClient::State() > RoomClientState::ClientCreated;
        hasFriends ? OnClickFindMatch() : Connection().PlayAlone();
    });
    listenTo(roomList, &MPMenu::OnClickShowRoomList, true);
    listenTo(closeRoomList, &MPMenu::OnClickShowRoomList, false);
    listenTo(resume, &MPMenu::ShowPausePanel, false);
    listen(backToMenu, &MPMenu::ExitToMenu);
    listen(startMenu, &MPMenu::LeaveToStartMenu);
    listen(quitGame, &MPMenu::OnClickExitGame);
    chat->Clicked.Add(this, [] {
        Connection().Connect();
        if (MPChatInput* window = MPChatInput::Instance()) window->ShowChatWindow(!window->IsChatWindowOpen());
    });
}

void MPMenu::OnStart() {
    // No refusal yet, so only the placeholder turns red and the status line keeps its usual
    // colour.
    if (IsNameless()) WarnOfName(/*seconds=*/5, /*isRefusal=*/false);
}

void MPMenu::OnFrame() {
    // True only in the frame in which the field gains or loses the focus. The name is stored on
    // losing it, not with each letter.
    if (std::exchange(isEditing_, name->HasFocus()) != name->HasFocus()) {
        EventBus::Raise("MenuEditing", isEditing_);
        if (!isEditing_) SetPlayerName(name->Text());
    }
    const bool isInMenu = IsInMenu();
    // EndMatch runs once, in the first frame back in the menu scene. As wasInMenu_ starts out
    // true, opening the menu for the first time does not count as the end of a match.
    if (std::exchange(wasInMenu_, isInMenu) != isInMenu && isInMenu) EndMatch();
    if (isInMenu != mainPanel->IsShown()) mainPanel->SetShown(isInMenu);
    const bool isPaused = pausePanel->IsShown();
    // One press of Escape takes only one of these two branches, so it cannot open the panel and
    // close it again in the same frame.
    if (!isInMenu && !isPaused && Attention::WasPressedInPlay(Key::Escape)) ShowPausePanel(true);
    else if (isPaused && attention_.WasPressed(Key::Escape)) ShowPausePanel(false);
    // Back may have the connection and the game modes destroyed, which ShowStatus needs, so the
    // frame ends here.
    if (isInMenu && attention_.WasPressed(Key::Escape)) return Back();
    if (isInMenu && !attention_) attention_ = Attention::Take();
    // The panel is asked anew because the lines above may just have opened it, and then the
    // attention has to stay with it.
    if (!isInMenu && !pausePanel->IsShown()) attention_.GiveBack();
    ShowStatus();
}

void MPMenu::ShowStatus() {
    const MPConnection& connection = Connection();
    const std::string friends = WhatFriendsPlay();
    const bool isLoading = RoomClient::State() == RoomClientState::Joined, isBusy = isLoading || connection.IsLookingForRoom();
    // The first that applies wins: loading, connecting, a missing name, what friends play, and
    // last the default text. A progress of 0.42 reads 42%.
    status->text = isLoading      ? fmt::format("Loading ...   {:.0f}%", RoomClient::LevelProgress() * 100)
                   : isBusy       ? "Connecting ..."
                   : IsNameless() ? "Enter Name..."
                                  : (friends.empty() ? defaultStatusText : friends);
    trouble->text = connection.Trouble;
    // The chat and the way to the start menu are not in this list, so being busy does not lock
    // them.
    for (const Ref<ui::Button>& button : {connect, alone, roomList, picture->quality, picture->fullScreen})
        button->interactable = !isBusy;
    name->interactable = !isBusy;
    const auto enable = [isBusy](const ChoiceCard& card, size_t choices) {
        card.Previous->interactable = card.Next->interactable = !isBusy && choices > 1;
    };
    enable(character, CountActive(characterStartData));
    enable(map, CountActive(sceneData));
    // Modes have no Active flag, so all children of GameModes count, while characters and maps
    // count only the active ones.
    enable(mode, Ref(GameModes::Instance())->Owner().Children().size());
    const MPChatInput* window = MPChatInput::Instance();
    const size_t unread = window ? window->UnreadMessages() : 0;
    chat->label->text = unread > 0 ? fmt::format("Chat ({})", unread) : "Chat";
}

// What can be chosen

// After a match the menu still has that one's map and mode, also if it was an open match of others: whoever has lost the
// connection goes back into it, and friends who play again meet.
void MPMenu::InitGameModes() {
    // The settings are read the first time only. Later calls keep the indexes, which may have come
    // from a match of others.
    if (modeIndex_ < 0) {
        modeIndex_ = ClampStored(SelectedGameModeIndex, Ref(GameModes::Instance())->Owner().Children().size());
        mapIndex_ = ClampStored(SelectedSceneIndex, sceneData.size());
    }
    for (const SceneData& each : sceneData) Connection().OfferMap(each.SceneName);
    SelectMap();
    SelectGameMode();
    // The two calls above end in ShowMap and ShowGameMode, which set this flag. It is cleared
    // after them because the player has chosen nothing yet.
    hasChosen_ = false;
    if (SharesServer("rooms")) Connection().Connect();  // to see what friends play
}

// "Connect" leads into the match that keeps the player's place, also after a crash, or to his friends, unless he has chosen
// something else since he was shown that.
void MPMenu::ShowMatchOfOthers() {
    if (!IsInMenu()) return;
    // The player's own kept place goes before a match of friends.
    const RoomInfo* match = Connection().FindKeptPlace();
    if (!match) match = Connection().FindFriendsRoom();
    if (!match) return shownMatches_.clear();  // the next one may have the same name
    // A match seen for the first time is chosen even over the player's own choice. Once match A
    // has been shown and the player then picks another map, further updates with A leave that map
    // alone, but a new match B replaces it.
    if (!shownMatches_.insert(match->Name).second && hasChosen_) return;
    Connection().ChooseMatchOf(*match);
    // Cleared after the match is chosen, so that only a later change of map or mode counts as the
    // player's own.
    hasChosen_ = false;
}

std::string MPMenu::WhatFriendsPlay() const {
    // A match that can be joined is described first. Without one, a full match is mentioned before
    // the note on other versions.
    if (const RoomInfo* match = Connection().FindFriendsRoom()) {
        const auto text = [&](const char* key) { return AsName(match->Properties.Get<std::string>(key).value_or("")); };
        const std::string leader = text(RoomLeader);
        return fmt::format("{} plays {} on {}", leader.empty() ? "A friend" : leader, text(RoomMode), text(RoomMap));
    }
    if (!SharesServer("rooms")) return {};
    return std::ranges::any_of(Connection().RoomInfos(), &RoomInfo::IsFull)
               ? "Your friends' match is full. Connect opens another one."
           : RoomClient::SeesOtherVersions() ? OtherVersionNote
                                             : "";
}

// Older preferences have only its place in the list.
int MPMenu::StoredCharacter() const {
    // The name comes first, so the choice survives a new order of the list. Although const, the
    // fallback can write a corrected index to the settings.
    const auto named = std::ranges::find(characterStartData, SelectedCharacter.Get(), &CharacterStartData::DisplayName);
    return named == characterStartData.end() ? ClampStored(SelectedCharacterStartDataIndex, characterStartData.size())
                                             : static_cast<int>(named - characterStartData.begin());
}

void MPMenu::OnClickChangeCharacter(bool forward) {
    characterIndex_ =
        Step(characterStartData, characterIndex_, forward,
             "No Active Character Data, please ensure there is at least one Character Start Data with an Active status.");
    SelectedCharacterStartDataIndex.Set(characterIndex_);
    // StoredCharacter looks for this name first; the index set above serves only when no character
    // has it.
    SelectedCharacter.Set(characterStartData.empty() ? "" : characterStartData[characterIndex_].DisplayName);
    SelectCharacter();
}

void MPMenu::OnClickChangeMap(bool forward) {
    mapIndex_ = Step(sceneData, mapIndex_, forward,
                     "No Active Scene Data, please ensure there is at least one Scene Data with an Active status.");
    SelectedSceneIndex.Set(mapIndex_);
    SelectMap();
}

void MPMenu::OnClickGameMode(bool forward) {
    const int count = Ref(GameModes::Instance())->Owner().ChildCount();
    // There is no inactive mode to skip, so this is a plain step around the end: of 3 modes, back
    // from 0 is (0 + 2) % 3 = 2. The division needs a count above 0, which holds for the arrows,
    // as ShowStatus enables them only for more than one mode.
    modeIndex_ = (modeIndex_ + (forward ? 1 : count - 1)) % count;
    SelectedGameModeIndex.Set(modeIndex_);
    SelectGameMode();
}

void MPMenu::SelectCharacter() {
    if (characterStartData.empty()) return;
    const CharacterStartData& chosen = characterStartData[characterIndex_];
    character.Name->text = chosen.DisplayName;
    character.Picture->model = chosen.Thumbnail ? &chosen.Thumbnail->Template() : nullptr;
    character.Note->text = WeaponsOf(ChosenLoadout());
    // The event carries the index among the models, not the place in this list, so two characters
    // with the same look send the same number.
    EventBus::Raise("OnSelectCharacter", ModelOf(chosen));
}

void MPMenu::SelectMap() {
    if (sceneData.empty()) return;
    // Nothing is shown here directly: the listener from OnCreate passes the scene's name to
    // ShowMap.
    EventBus::Raise("OnSelectMap", sceneData[mapIndex_].DisplayName, sceneData[mapIndex_].SceneName);
}

void MPMenu::ShowMap(const std::string& scene) {
    // The scene's name decides, not the displayed one. A scene that is not on offer leaves the
    // index, the card and hasChosen_ as they were.
    const auto chosen = std::ranges::find(sceneData, scene, &SceneData::SceneName);
    if (chosen == sceneData.end()) return;
    hasChosen_ = true;
    mapIndex_ = static_cast<int>(chosen - sceneData.begin());
    map.Name->text = chosen->DisplayName;
    map.Picture->model = chosen->SceneThumbnail;
}

void MPMenu::SelectGameMode() {
    // A mode is known by the name of its object under GameModes, and ShowGameMode finds it again
    // by that name, so two modes must not share one.
    EventBus::Raise("OnSelectGameMode", Ref(GameModes::Instance())->Owner().Child(modeIndex_)->Name());
}

void MPMenu::ShowGameMode(const std::string& name) {
    const SceneObject* chosen = Ref(GameModes::Instance())->Owner().FindChild(name);
    if (!chosen) return;
    hasChosen_ = true;
    // The place among the children is what OnClickGameMode steps through, so the arrows go on from
    // a mode that was chosen elsewhere.
    modeIndex_ = chosen->SiblingIndex();
    const MPMaster* master = chosen->Get<MPMaster>();
    mode.Name->text = name;
    mode.Picture->icon = master ? master->icon : "";
    mode.Note->text = master ? master->goal : "";
    // The number of players depends on the mode but stands on the map's card, so it changes with
    // the mode and not with the map.
    map.Note->text = master ? fmt::format("Up to {} players", master->maxPlayers) : "";
}

// Used for the note on the character's card and for the inventory of the local player on entering
// a room, so both agree.
int MPMenu::ChosenLoadout() const {
    const bool hasIt = !characterStartData.empty() && characterStartData[characterIndex_].UseStartingLoadout;
    return hasIt ? characterStartData[characterIndex_].StartingLoadout : CharacterInventory::DefaultLoadout;
}

// The player's name

void MPMenu::SetPlayerName(const std::string& typed) {
    std::string stored = AsName(typed);
    // Only the stored name loses these signs, while the event carries the text as it was passed
    // in: A.B is stored as AB.
    std::erase_if(stored, [](char letter) { return letter == '.' || letter == ',' || letter == '|'; });
    PlayerName.Set(stored);
    EventBus::Raise("OnSetPlayerName", typed);
}

// Judges what stands in the field now, not what is stored.
bool MPMenu::IsNameless() const { return requireSetName && (name->Text().empty() || name->Text() == PlayerName.Otherwise); }

// The field blinks. What the menu says is no error before somebody has tried without a name.
void MPMenu::WarnOfName(int seconds, bool isRefusal) {
    const ui::Theme& theme = ui::Theme::Current();
    // One call for each second and one more at the end, which is never red and so restores the
    // colours. With 5 seconds it is red at 0, 2 and 4 and normal at 1, 3 and 5; with 1 it is red
    // at 0 and normal at 1.
    for (int second = 0; second <= seconds; ++second) {
        const bool isRed = second < seconds && second % 2 == 0;
        CallLaterInRealTime(*this, static_cast<float>(second), [this, isRed, isRefusal, &theme] {
            // Asked when the call comes, not when it is planned, so the blinking ends soon after a
            // name has been typed.
            const bool warns = isRed && IsNameless();
            name->placeholder->color = warns ? theme.bad : theme.note;
            status->color = warns && isRefusal ? theme.bad : theme.note;
        });
    }
}

void MPMenu::OnClickFindMatch() {
    if (TakeName()) Connection().TryJoinRoom();
}

bool MPMenu::TakeName() {
    constexpr size_t LeastLetters = 3;
    std::string typed = AsName(name->Text());
    // An empty field stands for the default name. That is refused if a name is required, and
    // otherwise the player goes on under it.
    if (typed.empty()) typed = PlayerName.Otherwise;
    if (requireSetName && typed == PlayerName.Otherwise) {
        roomListPanel->Hide();
        name->Focus();
        WarnOfName(/*seconds=*/1, /*isRefusal=*/true);
        return false;
    }
    // Letters are counted, not bytes, so one that takes two bytes in UTF-8 counts once. Short
    // names are filled up in front: Al becomes #Al, and a single A becomes ##A.
    for (size_t letters = DecodeUtf8(typed).size(); letters < LeastLetters; ++letters) typed.insert(0, "#");
    name->SetText(typed);
    SetPlayerName(typed);
    return true;
}

// Open matches

void MPMenu::OnClickShowRoomList(bool isShown) {
    // Only opening the list connects, but the rows are brought up to date in both cases.
    if (isShown) Connection().Connect();
    roomListPanel->SetShown(isShown);
    ShowRooms();
}

void MPMenu::ShowRooms() {
    if (!Connection().KnowsRooms()) roomRows_.clear();
    // With no rows left, whatever still stands in the list is destroyed, including the waiting
    // note of an earlier call. This has to come before a new note or the first rows are added.
    if (roomRows_.empty()) DestroyChildrenNow(*rooms);
    if (!Connection().KnowsRooms()) return void(ui::Box(*rooms).Waiting("Looking for matches"));
    std::vector<RoomInfo> open = Connection().RoomInfos();
    std::erase_if(open, [](const RoomInfo& room) { return !room.IsVisible; });
    // Rows belong to matches by name. Those whose match is gone or no longer visible are removed
    // first; the others stay and are only updated below, so the list is not rebuilt with each
    // update.
    std::erase_if(roomRows_, [&](const RoomRow& row) {
        const bool isGone = std::ranges::find(open, row.Room(), &RoomInfo::Name) == open.end();
        if (isGone) row.Remove();
        return isGone;
    });
    for (const RoomInfo& room : open) {
        const auto known = std::ranges::find(roomRows_, room.Name, &RoomRow::Room);
        if (known != roomRows_.end()) {
            known->Show(room);
            continue;
        }
        // The name is copied into the handler because room belongs to a local list that is gone
        // when the row is clicked.
        roomRows_.emplace_back(*rooms, room, [this, name = room.Name] {
            roomListPanel->Hide();
            if (TakeName()) Connection().JoinListedRoom(name);
        });
    }
}

// In a match

void MPMenu::ShowPausePanel(bool isShown) {
    pausePanel->SetShown(isShown);
    // Hiding leaves an empty Attention behind. In the menu OnFrame sees that and takes a new one
    // for the main panel.
    attention_ = isShown ? Attention::TakeAll() : Attention();
}

void MPMenu::ExitToMenu() {
    ShowPausePanel(false);
    // The chats are not cleared here but in EndMatch, once OnFrame finds the menu scene active.
    Connection().LeaveRoomAndGoToMenu();
}

// Also after the connection was lost: who goes back into the match hears all that was said there once more.
void MPMenu::EndMatch() {
    if (pausePanel->IsShown()) ShowPausePanel(false);
    if (clearGameChat) EventBus::Raise("ClearGameChat");
    if (clearGlobalChat) EventBus::Raise("ClearGlobalChat");
}

void MPMenu::Back() { roomListPanel->IsShown() ? OnClickShowRoomList(false) : LeaveToStartMenu(); }

// What lives on through all scenes of matches ends here.
void MPMenu::LeaveToStartMenu() {
    MPConnection& connection = Connection();
    // The connection is closed while its object still exists; only then are the modes and that
    // object destroyed and the start menu loaded.
    connection.Disconnect();
    Destroy(&Ref(GameModes::Instance())->Owner());
    Destroy(&connection.Owner());
    Scenes::Load(Scenes::StartMenu);
}

void MPMenu::OnClickExitGame() { Application::Current().AskToQuit(); }

}  // namespace game
