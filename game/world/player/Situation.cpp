#include "game/world/Situation.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "game/screens/Attention.h"

namespace game {

COMPONENT(Situation) {}

// Both keys use whatever is in reach. Where there is something to take beside a door or a stand, E opens and F takes.
std::optional<Usable> Situation::UsedWith(Key key) const {
    using enum Usable;
    constexpr std::array OpensFirst{Vehicle, Stand, Thing, Building}, TakesFirst{Thing, Vehicle, Stand, Building};
    for (const Usable what : key == Key::F ? TakesFirst : OpensFirst)
        if (inReach_.test(static_cast<size_t>(what))) return what;
    return std::nullopt;
}

// A pad has one button for both, which stands for E.
bool Situation::Offers(Usable what) const {
    return UsedWith(Key::E) == what || (UsedWith(Key::F) == what && !Input::Current().IsPadInHand());
}

bool Situation::WantsToUse(Usable what) const {
    return std::ranges::any_of(std::array{Key::E, Key::F},
                               [&](Key key) { return UsedWith(key) == what && Attention::WasPressedInPlay(key); });
}

}  // namespace game
