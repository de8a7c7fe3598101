#pragma once

#include "city/City.h"
#include "engine/base/Flags.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace engine {
class Stage;
}

// What the screens of a city tell its player to do, as far as its settings let him.
namespace city {

enum class Chance : uint32_t {
    None = 0,
    Walk = 1,       // the player is somebody in the city
    Shoot = 2,      // and has weapons
    Hurt = 4,       // who is hit loses health, and cars break
    Chase = 8,      // police cars come after a shot
    TakeCars = 16,  // cars of the traffic
    Drive = 32,     // a car of the traffic, or the player's own
    InCar = 64,     // the player sits in one
    Friends = 128,  // fight at the player's side
};
FLAGS(Chance);

Chance ChancesOfPlayer(const Stage& stage);  // at this moment; none for a player who only flies or rides along

// A sentence that is only said to a player with all of the one chances, and none of the others.
struct Advice {
    std::string_view Text;
    Chance Needs = Chance::None, Lacks = Chance::None;
};
std::string TextOf(std::span<const Advice> advice, Chance chances);  // may be empty

}  // namespace city
