/*
 * Ties something on the screen to a character. OnStart takes the local one if it exists by then,
 * and AttachAll hands a later one to the monitors that want it. Both go through Attach, which
 * ignores a character it already has.
 */
#include "game/character/CharacterMonitor.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"

namespace game {

COMPONENT(CharacterMonitor) {
    field("attachesToLocal", &CharacterMonitor::attachesToLocal).Help("It is given the local character");
    field("showUI", &CharacterMonitor::showUI);
    field("isVisible", &CharacterMonitor::isVisible);
}

void CharacterMonitor::OnStart() {
    CharacterLocomotion* local = CharacterLocomotion::Local();
    if (attachesToLocal && local) Attach(&local->Owner());
}

void CharacterMonitor::Attach(SceneObject* character) {
    if (character_ == character) return;
    // The hook runs first, so that an override can still let go of the old character.
    OnAttachCharacter(character);
    character_ = character;
}

void CharacterMonitor::AttachAll(SceneObject* localCharacter) {
    for (CharacterMonitor* monitor : Stage::Current().FindAll<CharacterMonitor>(/*includeInactive=*/true)) {
        if (monitor->attachesToLocal) monitor->Attach(localCharacter);
    }
}

}  // namespace game
