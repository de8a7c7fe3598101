#pragma once

#include "engine/base/Dictionary.h"
#include "engine/scene/Assets.h"
#include "game/Game.h"

namespace game {

// Something that the player can say.
struct DialogueAnswer {
    std::string Text;
    Dictionary<std::string, int32_t> Needs;  // variables that are at least so large; else it isn't offered
    Dictionary<std::string, int32_t> Sets, Adds;
    std::string Then;  // the name of the line that follows. Without one the conversation ends
};

// What the other one says. Lines without a name are openings, which take turns from one conversation to the next. Those that
// need something go before the others.
struct DialogueLine {
    std::string Name, Text;
    Dictionary<std::string, int32_t> Needs;  // as of an answer, of an opening
    std::vector<DialogueAnswer> Answers;
};

struct Conversation {
    std::string Title;                      // by which it is started
    std::string Speaker;                    // what the other one is called
    Dictionary<std::string, int32_t> Sets;  // when it starts
    std::vector<DialogueLine> Lines;
};

// All that the people of a scene have to say.
struct Conversations : SettingsAsset {
    std::vector<Conversation> conversations;
};

}  // namespace game
