#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/accounts/LoginManager.h"

namespace game {

// Who is signed in, at the top left of the menu.
struct PlayerCorner : Component {
    Ref<LoginManager> loginManager;
};
COMPONENT(PlayerCorner) { field("loginManager", &PlayerCorner::loginManager); }

SCREEN(PlayerCorner) {
    const ui::Box row = screen.Corner(ui::Corner::TopLeft).Plate().Row();
    self.loginManager->userImage = row.Portrait();
    const ui::Box words = row.Column();
    self.loginManager->userNameText = words.Text("Signing in");
    self.loginManager->skyvaultIdText = words.Note({});
}

}  // namespace game
