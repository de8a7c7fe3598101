#pragma once

#include "engine/input/Input.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/dealing/dialogue/DialogueManager.h"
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

// Of the current peer.

inline PlayerController* FindDealer() {
    const CharacterLocomotion* character = CharacterLocomotion::Local();
    return character ? character->Owner().Get<PlayerController>() : nullptr;
}
inline PlayerController& Dealer() { return *Ref(FindDealer()); }

inline void StandAt(const SceneObject& place) {
    Ref(CharacterLocomotion::Local())->SetPositionAndRotation(place.Position(), place.Rotation());
}
inline void PressUse() {
    Input::Current().Press(Key::F);
    Input::Current().Release(Key::F);
}

// Says the first thing that holds the text. False when nobody speaks, or it can't be said.
inline bool Say(std::string_view text) {
    DialogueManager& talk = *Ref(DialogueManager::Instance->Get());
    const std::vector<std::string> answers = talk.Answers();
    for (size_t i = 0; i < answers.size(); ++i) {
        if (answers[i].find(text) == std::string::npos) continue;
        talk.Choose(i);
        return true;
    }
    return false;
}

}  // namespace game
