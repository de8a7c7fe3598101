/*
 * Builds the plate that tells the local player who killed him, turns the camera beside it to his
 * body and counts down to the respawn. SetUpDeathScreen starts it all, and CountDown then calls
 * itself every second.
 */
#include "game/combat/DeathScreen.h"

#include "engine/camera/VirtualCamera.h"
#include "engine/people/Person.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Tween.h"
#include "engine/ui/Blocks.h"
#include "game/combat/Health.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(DeathScreen) {
    field("timer", &DeathScreen::timer).Range(1, 60).Unit("s").Help("Goes down by one at once, and then every second");
    field("killerText", &DeathScreen::killerText).Hidden();
    field("timerText", &DeathScreen::timerText).Hidden();
}

SCREEN(DeathScreen) {
    const ui::Box plate = screen.Corner(ui::Corner::Top).Plate();
    self.killerText = plate.Heading({});
    self.killerText->overflow = Overflow::Wrap;
    self.timerText = plate.Text({});
}

void DeathScreen::SetUpDeathScreen(Health& player, const std::string& killerUsername) {
    const NetPlayer* self = player.Owner().Get<NetPlayer>();
    const bool isOwnFault = killerUsername == Target::Nobody || (self && killerUsername == *self->username);
    killerText->text = isOwnFault                            ? "You have died"
                       : killerUsername == Target::Explosion ? "You have died in an explosion"
                                                             : killerUsername + " has killed you";
    const Person* person = player.Owner().Get<Person>();
    // The limp body can roll away from the object that it belongs to, so the camera follows the
    // hips. Without a body it has to do with the object.
    SceneObject& body = person && person->HasBody() ? person->BoneObject(Bone::Hips) : player.Owner();
    if (VirtualCamera* camera = Owner().Get<VirtualCamera>()) camera->follow = camera->lookAt = body;
    player.OnRespawned.Add(this, [this] { Destroy(&Owner()); });
    CountDown();
}

// Lowers the number before showing it: a timer of 9 reads 8 at once and 1 after seven seconds, and
// the screen would go a second later. A respawn before that removes it first.
void DeathScreen::CountDown() {
    if (--timer <= 0) return Destroy(&Owner());
    timerText->text = fmt::format("Respawn in: {}", timer);
    CallLater(*this, 1, [this] { CountDown(); });
}

}  // namespace game
