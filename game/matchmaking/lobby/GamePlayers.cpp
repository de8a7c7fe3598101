#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/matchmaking/NetworkingConnectionManager.h"
#include "game/world/NetPlayer.h"
#include "game/world/WorldScreen.h"

namespace game {

// Who is in a hosted game. Escape leads from there back to the menu.
struct GamePlayers : Component {
    Ref<ui::Panel> panel;
    Ref<ui::Label> heading, names;

    void OnCreate() override {
        WorldScreen::OnLeave->Add(this, [] { (*NetworkingConnectionManager::Instance)->LeaveGame(); });
    }
    void OnFrame() override {
        const auto& players = *NetPlayer::onlinePlayers;
        const NetPlayer* self = NetPlayer::LocalNetPlayer->Get();
        panel->SetShown(self && !self->IsDead());  // the dead read there who has killed them
        std::string all;
        for (const auto& [id, player] : players) {
            if (player) all += fmt::format("{}{}", all.empty() ? "" : ", ", *player->username);
        }
        heading->text = fmt::format("Players: {}", players.size());
        names->text = std::move(all);
    }
};
COMPONENT(GamePlayers) {}

SCREEN(GamePlayers) {
    const ui::Box plate = screen.Corner(ui::Corner::Top).Plate();
    self.heading = plate.Heading({});
    self.names = plate.Paragraph({});
    self.panel = plate.Panel();
    self.panel->Owner().SetActive(false);
}

}  // namespace game
