#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace game {

// The player's phone: a row for each employee with his latest message, and a note that slides in with a new one.
class PhoneController final : public Component {
public:
    std::vector<std::string> messages;  // all that came

    void RecieveMessage(const std::string& message, SceneObject& employee);
    void AddToContacts(SceneObject& employee);
    void RemoveFromContacts(SceneObject& employee);
};

}  // namespace game
