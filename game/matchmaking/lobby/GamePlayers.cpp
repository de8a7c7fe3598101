#include "engine/input/Input.h"
#include "engine/input/KeyNames.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/matchmaking/NetworkingConnectionManager.h"
#include "game/screens/Attention.h"
#include "game/screens/ChatBox.h"
#include "game/screens/FriendsNote.h"
#include "game/screens/KeyPrompt.h"
#include "game/world/NetPlayer.h"
#include "game/world/WorldScreen.h"

namespace game {

// Who is in a hosted game, and what one waits for when the world has gone. Escape leads from there back to the menu.
struct GamePlayers : Component {
    Ref<ui::Panel> panel, end;
    Ref<ui::Label> heading, names, waiting;

    void OnCreate() override {
        WorldScreen::OnLeave->Add(this, [] { (*NetworkingConnectionManager::Instance)->LeaveGame(); });
    }
    void OnStart() override {
        if (const WorldScreen* world = GetStage().FindFirst<WorldScreen>()) AddInvitation(ui::Box(*world->question), "master");
    }
    void OnFrame() override {
        const NetworkingConnectionManager* manager = NetworkingConnectionManager::Instance->Get();
        const bool isOpenedAlone = !manager && !NetworkClient::IsActive() && !NetworkServer::IsActive();
        waiting->text = manager         ? manager->Status()
                        : isOpenedAlone ? WithKeysInHand("Nobody plays here. {Escape} leads to the menu")
                                        : "";
        if (isOpenedAlone && Input::Current().WasPressed(Key::Escape)) Scenes::Load(Scenes::StartMenu);
        end->SetShown(!waiting->text.empty());
        const auto& players = *NetPlayer::onlinePlayers;
        const NetPlayer* self = NetPlayer::LocalNetPlayer->Get();
        const ChatBox* chat = GetStage().FindFirst<ChatBox>();
        const bool isTaken = chat && chat->panel->IsShown();
        // The dead read there who has killed them.
        panel->SetShown(self && !self->IsDead() && !isTaken && Attention::IsScreenFree());
        std::string all;
        for (const auto& [id, player] : players) {
            if (player) all += fmt::format("{}{}", all.empty() ? "" : "\n", *player->username);
        }
        heading->text = fmt::format("Players: {}", players.size());
        names->text = std::move(all);
    }
};
COMPONENT(GamePlayers) {}

SCREEN(GamePlayers) {
    const ui::Box side = screen.Corner(ui::Corner::TopLeft), plate = side.Plate();
    side.Get<ui::Rect>().Anchor({0, 0.7f});  // below the news, and where the chat shows while anybody writes
    self.heading = plate.Heading({});
    self.names = plate.Paragraph({});
    self.panel = plate.Panel();
    plate.Object().Add<PromptsStayBelow>();

    const ui::Box page = screen.Page("Game with friends");
    self.waiting = page.Waiting();
    self.end = page.Panel();
    for (const Ref<ui::Panel>& each : {self.panel, self.end}) each->Owner().SetActive(false);
}

}  // namespace game
