#include "game/matchmaking/player/MatchMenuManager.h"

#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/accounts/AccountManager.h"
#include "game/accounts/AccountPage.h"
#include "game/screens/FriendsNote.h"

namespace game {

COMPONENT(MatchMenuManager) {}

void MatchMenuManager::OnCreate() {
    AccountPage* page = GetStage().FindFirst<AccountPage>();
    if (!page || !GetStage().FindFirst<AccountManager>()) return;
    AddTo(*page->page);
    page->OnLeave.Add(this, [] { Manager().LeaveGame(); });
}

void MatchMenuManager::AddTo(SceneObject& page) {
    const ui::Box box(page);
    AddFriendsNote(box, "master", /*isOwnServer=*/Manager().masterServerAddress.empty());
    waiting_ = box.Waiting();
    trouble_ = box.Error();
    find_ = box.MainButton("Find a game");
    find_->Clicked.Add(this, [this] { EnterLobby(); });
}

void MatchMenuManager::OnFrame() {
    const NetworkingConnectionManager* manager = NetworkingConnectionManager::Instance->Get();
    if (!find_ || !manager) return;
    find_->interactable = !manager->IsBusy();
    waiting_->text = manager->Status();
    trouble_->text = manager->IsBusy() ? "" : manager->Trouble();
}

void MatchMenuManager::EnterLobby() {
    Log::Detail("Loading lobby scene...");
    Manager().StartGameServer();
}

void MatchMenuManager::TestReadyUp() { Manager().ReadyUpButtonPressed(); }

void MatchMenuManager::TestSignalToDisconnect() { Application::Current().AskToQuit(); }

}  // namespace game
