#pragma once

#include "engine/render/Text.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <map>

namespace engine::ui {
class Button;
class Label;
}  // namespace engine::ui

namespace game {

// A list to choose from, whose rows are known by their names. It fills the element that it is added to:
//
//     self.worlds = page.Column().Wide().Tall().Object().Add<UICategory>();
class UICategory final : public Component {
public:
    struct Option {
        Ref<SceneObject> gO;
        bool item = false;
    };

    bool isEntry = false;      // of its page: a pad begins with the first row
    Ref<SceneObject> content;  // the rows
    Ref<ui::Label> headerText;
    Ref<ui::Label> emptyText;      // in place of rows, while there are none
    Ref<ui::Button> returnButton;  // for lists that lead into others; it is hidden at first

    Event<const std::string&> onOptionSelect, onItemSelect;

    // A name that is listed already keeps its row. In letters of one width, blanks make columns.
    void AddOption(const std::string& name, std::string text, Typeface face = Typeface::Mono);
    // Something that has a price. The picture is its template.
    void AddItem(const std::string& name, const Ref<const SceneObject>& picture, int32_t price);
    void ClearOptions();
    // An option is marked, and then reported; an item is only reported. An empty name marks none.
    void SelectOption(const std::string& name);

    static std::string EmptySpace(int length);  // so many blanks, or none

private:
    SceneObject& AddRow(const std::string& name, std::string text, bool isItem);

    std::map<std::string, Option> options_;
};

}  // namespace game
