// What the menu of matches looks like.
#include "engine/relay/RoomClient.h"
#include "engine/scene/Describe.h"
#include "engine/ui/PersonalControls.h"
#include "engine/ui/PictureControls.h"
#include "game/matchview/menu/MPMenu.h"
#include "game/screens/FriendsNote.h"

namespace game {

RECORD(SceneData) {
    field("DisplayName", &SceneData::DisplayName);
    field("SceneName", &SceneData::SceneName);
    field("SceneThumbnail", &SceneData::SceneThumbnail).Help("A template, of which a picture is shown");
    field("Active", &SceneData::Active).Help("It can be chosen");
}
RECORD(CharacterStartData) {
    field("DisplayName", &CharacterStartData::DisplayName);
    field("Thumbnail", &CharacterStartData::Thumbnail);
    field("UseStartingLoadout", &CharacterStartData::UseStartingLoadout);
    field("StartingLoadout", &CharacterStartData::StartingLoadout)
        .Range(0, 100)
        .Help("Of its CharacterInventory, instead of the usual things");
    field("Active", &CharacterStartData::Active).Help("It can be chosen");
}
COMPONENT(MPMenu) {
    using T = MPMenu;
    field("characterStartData", &T::characterStartData).Help("The characters on offer");
    field("sceneData", &T::sceneData).Help("The maps on offer");
    field("requireSetName", &T::requireSetName).Help("Nobody plays under the default name");
    field("defaultStatusText", &T::defaultStatusText);
    field("allowTextChat", &T::allowTextChat).Help("In matches");
    field("clearGameChat", &T::clearGameChat).Help("On the way out of a match");
    field("clearGlobalChat", &T::clearGlobalChat).Help("On the way out of a match");
}

namespace {

ChoiceCard AddChoice(const ui::Box& cards, const std::string& caption, const std::string& what) {
    const ui::Box card = cards.Card().Wide().Tall();
    card.Text(caption, ui::Tone::Note);
    ChoiceCard choice;
    const ui::Box row = card.Row();  // above what changes its height, so that the next click meets the arrow again
    choice.Previous = row.IconButton("chevron_left", "Previous " + what);
    choice.Name = row.Text({});
    choice.Name->face = Typeface::SemiBold;
    choice.Name->align = ui::Align::Center;
    ui::Box(choice.Name->Owner()).Wide();
    choice.Next = row.IconButton("chevron_right", "Next " + what);
    choice.Picture = card.Picture();
    ui::Box(choice.Picture->Owner()).Tall().Get<ui::Rect>().size = Vec2(0);
    choice.Picture->iconSize = ui::Theme::Current().mapSize / 2;
    choice.Note = card.Note({});
    choice.Note->align = ui::Align::Center;
    return choice;
}

}  // namespace

SCREEN(MPMenu) {
    const ui::Box page = screen.Page("Play a match", {.IsFull = true});
    self.mainPanel = page.Panel();
    self.picture = ui::PictureControls::AddTo(page.Header());
    const ui::Box who = page.FormRow("Name");
    self.name = who.Field("What others see");
    self.chat = who.Button("Chat", "chat");
    self.roomList = who.Button("Open matches", "list");
    const ui::Box cards = page.Columns().Tall();
    self.character = AddChoice(cards, "Character", "character");
    self.map = AddChoice(cards, "Map", "map");
    self.mode = AddChoice(cards, "Mode", "mode");
    AddFriendsNote(page, "rooms", /*isOwnServer=*/!RoomClient::HasChosenService());
    self.trouble = page.Error();
    self.status = page.Text({}, ui::Tone::Note);
    self.startMenu = page.BackButton("Menu");
    self.alone = page.FooterButton("Try it alone");
    self.connect = page.MainButton("Connect");

    const ui::Box open = screen.Dialog("Open matches");
    self.roomListPanel = open.Panel();
    self.rooms = open.List("Nobody plays yet");
    self.closeRoomList = open.BackButton("Close");

    const ui::Box pause = screen.Dialog("Pause");
    self.pausePanel = pause.Panel();
    self.resume = pause.Button("Resume");
    self.resume->isMain = true;
    ui::AddPersonalControls(pause);
    AddInvitation(pause, "rooms");
    self.backToMenu = pause.Button("Leave the match", "logout");
    self.quitGame = pause.Button("Quit the game", "power_settings_new");
    self.backToMenu->leadsOut = self.quitGame->leadsOut = true;
}

}  // namespace game
