#pragma once

#include "engine/base/Maths.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <array>
#include <optional>

namespace game {

// What one uses with E or F.
enum class Usable : uint8_t { Vehicle, Stand, Thing, Building };

// What a player is doing, for all who act differently then. Whoever sets a flag clears it again. Each peer has its own.
class Situation final : public Component {
public:
    bool inCar = false;  // or in any other vehicle
    bool inShop = false;
    bool inPropertyArea = false;
    bool usesParachute = false;
    bool isAiming = false;
    bool isPlayingAnimation = false;  // an emote

    bool LeavesRoomToAim() const { return !inCar && !inPropertyArea && !inShop && !isPlayingAnimation; }

    // Of the local player. Whatever he could use says so in each frame. From the next one on, the same answer decides which
    // prompts are shown and what a key does. Beside a vehicle and a stand he means the one that he faces, so these say where
    // they are.
    void Reach(Usable what, const std::optional<Vec3>& place = {});
    std::optional<Usable> UsedWith(Key key) const;  // E or F
    bool Offers(Usable what) const;                 // a key uses it: show the prompt
    bool WantsToUse(Usable what) const;             // he presses that key

    void OnLateFrame() override { inReach_ = std::exchange(reached_, {}); }

private:
    // How nearly ahead of him each Usable is, as a cosine. None: out of reach.
    using InReach = std::array<std::optional<float>, 4>;
    InReach reached_, inReach_;  // in this frame so far, and in the last one
};

}  // namespace game
