#pragma once

#include "engine/base/Dictionary.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace game {

// Values that a component has while a named state holds.
struct StatePreset {
    std::string State;
    Dictionary<std::string, std::string> Fields;  // by name, as content writes them
};

// A component with presets. Where several states hold, the later preset counts; afterwards the fields are as before.
class StateBehaviour : public Component {
public:
    std::vector<StatePreset> states;

    static void SetState(SceneObject& object, std::string_view state, bool holds);  // of all on the object and below it

private:
    void Apply(std::string_view state, bool holds);

    std::vector<std::string> holding_;
    Dictionary<std::string, std::string> usual_;  // what the fields were before the first state
};

}  // namespace game
