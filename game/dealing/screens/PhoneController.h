#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace engine::ui {
class Button;
class Label;
class Panel;
class ToastColumn;
}  // namespace engine::ui

namespace game {

// The player's phone: a row for each employee with his latest message, and a note that slides in while the phone is away.
class PhoneController final : public Component {
public:
    std::vector<std::string> messages;  // all that came

    Ref<ui::Panel> panel;
    Ref<ui::ToastColumn> toasts;
    Ref<SceneObject> MessagePanel, MessageObject;  // the rows, and one to copy
    Ref<ui::Label> nobodyText;
    Ref<ui::Button> callButton;

    void RecieveMessage(const std::string& message, SceneObject& employee);
    void AddToContacts(SceneObject& employee);
    void RemoveFromContacts(SceneObject& employee);
    bool HasToRestock() const;  // somebody who works for him

    void OnCreate() override;
    void OnFrame() override;

private:
    struct Contact {
        Ref<SceneObject> Employee, Row;
    };
    void CallEmployees();

    std::vector<Contact> contacts_;
    int32_t employeeNumber_ = 0;  // of the next contact; none is given twice
};

}  // namespace game
