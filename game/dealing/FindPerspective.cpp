#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"

namespace game {

// A probe for test scenes: the log names the first character that is seen over its shoulder.
class FindPerspective final : public Component {
public:
    void OnStart() override {
        const CharacterLocomotion* perspective = GetStage().FindFirst<CharacterLocomotion>();
        Log::Detail("FindPerspective: {}", perspective ? perspective->Name() : "nobody is here");
    }
};
COMPONENT(FindPerspective) {}

}  // namespace game
