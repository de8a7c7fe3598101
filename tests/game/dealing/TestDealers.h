#pragma once

#include "engine/scene/Scenes.h"
#include "game/character/CharacterLocomotion.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/dealing/room/RoomManager.h"
#include "tests/engine/relay/TestRooms.h"

namespace game {

// Players in the game's own street, each a peer. Who leaves comes back into it.
class TestDealers : public TestRooms {
public:
    TestDealers() { Serve(); }

    TestPeer& Join(const std::string& name, const LinkConditions& line = {}) {
        TestPeer& peer = AddPlayer(name, line);
        peer.Do([] {
            Stage::Current().LoadScene("Scenes/Game2");
            Ref(Stage::Current().FindFirst<RoomManager>())->scene = "Game2";
        });
        return peer;
    }

    // False when it hasn't come true after so long.
    template <typename Condition>
    bool RunUntil(float longest, const Condition& isTrue) {
        for (long frame = std::lround(longest * 60); frame > 0; --frame) {
            if (isTrue()) return true;
            Frame();
        }
        return isTrue();
    }
};

// The current peer's.
inline PlayerController& Dealer() { return *Ref(Ref(CharacterLocomotion::Local())->Owner().Get<PlayerController>()); }

}  // namespace game
