#pragma once

#include "engine/people/Person.h"
#include "game/matchview/menu/RoomRow.h"
#include "game/screens/Attention.h"

#include <set>

namespace engine::ui {
class Button;
class Image;
class Label;
class Panel;
class PictureControls;
class TextField;
}  // namespace engine::ui

namespace game {

class GameModes;

// A map on offer.
struct SceneData {
    std::string DisplayName, SceneName;
    Ref<const SceneObject> SceneThumbnail;  // a template, of which a picture is shown
    bool Active = true;                     // it can be chosen
};

// A character on offer.
struct CharacterStartData {
    std::string DisplayName;
    Ref<PersonRecipe> Thumbnail;  // one of the looks of its CharacterModels
    bool UseStartingLoadout = false;
    int StartingLoadout = 0;  // of its CharacterInventory, instead of the usual things
    bool Active = true;
};

// One of several things to choose from, with its picture and two arrows.
struct ChoiceCard {
    Ref<ui::Image> Picture;
    Ref<ui::Label> Name, Note;
    Ref<ui::Button> Previous, Next;
};

// The way into a match, and the pause in it. It lives on through all scenes, and remembers what the player has chosen.
//
// Hears "InitGameModes" (MPMaster*), "OnMatchEnd" and "OnPlayerEnteredRoom" (RoomPlayer*, SceneObject*). Raises
// "OnSetPlayerName" (std::string), "OnSelectCharacter" (int32_t model), "MenuEditing" (bool), "ClearGameChat" and
// "ClearGlobalChat". "OnSelectMap" (name, scene) and "OnSelectGameMode" (name) it raises, and shows whoever raises them.
class MPMenu final : public Component {
public:
    std::vector<CharacterStartData> characterStartData;
    std::vector<SceneData> sceneData;
    bool requireSetName = true;  // nobody plays under the default name
    std::string defaultStatusText = "Press Connect to join...";
    bool allowTextChat = true;                           // in matches
    bool clearGameChat = true, clearGlobalChat = false;  // on the way out of a match

    Ref<ui::Panel> mainPanel, pausePanel, roomListPanel;
    ChoiceCard character, map, mode;
    Ref<ui::TextField> name;
    Ref<ui::Label> status, trouble;
    Ref<ui::Button> connect, alone, startMenu, roomList, closeRoomList, chat;
    Ref<SceneObject> rooms;
    Ref<ui::PictureControls> picture;
    Ref<ui::Button> resume, backToMenu, quitGame;

    void OnClickChangeCharacter(bool forward);
    void OnClickChangeMap(bool forward);
    void OnClickGameMode(bool forward);
    void OnClickFindMatch();
    void OnClickShowRoomList(bool isShown);
    void OnClickExitGame();
    void ShowPausePanel(bool isShown);
    void ExitToMenu();
    bool TakeName();  // what stands in the field. False without one: then the player is asked for it

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;

private:
    bool IsInMenu() const;
    void AddListeners();
    void EndMatch();
    void Back();  // from the list of matches, or to the start menu
    void LeaveToStartMenu();
    void InitGameModes();
    int StoredCharacter() const;
    void SelectCharacter();
    void ShowMatchOfOthers();
    std::string WhatFriendsPlay() const;  // in a sentence; empty when they play nothing
    void SelectMap();
    void ShowMap(const std::string& scene);
    void SelectGameMode();
    void ShowGameMode(const std::string& name);
    void SetPlayerName(const std::string& typed);
    int ChosenLoadout() const;
    bool IsNameless() const;
    void WarnOfName(int seconds, bool isRefusal);
    void ShowStatus();
    void ShowRooms();

    int characterIndex_ = 0, mapIndex_ = 0;
    int modeIndex_ = -1;      // before the modes are there
    bool hasChosen_ = false;  // the map or the mode, since the menu was opened or has shown another match of friends
    std::set<std::string> shownMatches_;
    bool isEditing_ = false;  // the name
    bool wasInMenu_ = true;
    Attention attention_;  // of the main panel, or of the pause
    std::vector<RoomRow> roomRows_;
};

}  // namespace game
