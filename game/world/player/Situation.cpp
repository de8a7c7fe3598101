#include "game/world/Situation.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "game/screens/Attention.h"

namespace game {

COMPONENT(Situation) {}

void Situation::Reach(Usable what, const std::optional<Vec3>& place) {
    std::optional<float>& ahead = reached_[static_cast<size_t>(what)];
    const Vec3 way = place ? NormalizedSafe(Flat(*place - Owner().Position())) : Owner().Forward();
    ahead = std::max(ahead, std::optional(Dot(way, Owner().Forward())));  // there may be several
}

// Both keys use whatever is in reach. Where there is something to take beside a door or a stand, E opens and F takes.
std::optional<Usable> Situation::UsedWith(Key key) const {
    using enum Usable;
    const bool facesStand = inReach_[static_cast<size_t>(Stand)] > inReach_[static_cast<size_t>(Vehicle)];
    const Usable faced = facesStand ? Stand : Vehicle, other = facesStand ? Vehicle : Stand;
    const std::array opensFirst{faced, other, Thing, Building}, takesFirst{Thing, faced, other, Building};
    for (const Usable what : key == Key::F ? takesFirst : opensFirst)
        if (inReach_[static_cast<size_t>(what)]) return what;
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
