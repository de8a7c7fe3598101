/*
 * An ability that accepts detected objects tagged "Hatch" and switches the one it found off. It
 * stops itself within its own start, so it never stays running.
 */
#include "engine/scene/Describe.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/DetectObjectAbility.h"

// What docs/room-characters.md shows.
namespace game::character_page {

class OpenAbility final : public DetectObjectAbility {  // on the character's object
    bool IsValid(SceneObject& object) const override { return object.Tag() == "Hatch"; }
    void OnAbilityStart() override {
        Detected()->SetActive(false);
        Character().StopAbility(*this);
    }
};
COMPONENT(OpenAbility) { field.Base<DetectObjectAbility>(); }

}  // namespace game::character_page
