#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Something on the screen that follows a character, as a rule the local one. A derived class that overrides a hook calls the
// one here too.
class CharacterMonitor : public Component {
public:
    bool attachesToLocal = true;  // it is given the local character, whenever that is another
    bool showUI = true;
    bool isVisible = true;

    SceneObject* Character() const { return character_.Get(); }
    void Attach(SceneObject* character);  // null detaches it
    virtual bool CanShowUI() const { return showUI && isVisible; }

    static void AttachAll(SceneObject* localCharacter);  // also those whose objects are inactive

    void OnStart() override;

protected:
    // `Character` still is the one before.
    virtual void OnAttachCharacter(SceneObject* /*character*/) {}

private:
    Ref<SceneObject> character_;
};

}  // namespace game
