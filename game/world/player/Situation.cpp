#include "game/world/Situation.h"

#include "engine/scene/Describe.h"
#include "game/screens/Attention.h"

namespace game {

COMPONENT(Situation) {}

bool Situation::WantsToOpen() const {
    return Attention::WasPressedInPlay(Key::E) || (!atThing && Attention::WasPressedInPlay(Key::F));
}

}  // namespace game
