#pragma once

#include "city/City.h"
#include "city/editor/view/Playtest.h"
#include "engine/ui/Blocks.h"

namespace city {

class EditingView;

struct Notice {
    std::string Text;
    Ref<SceneObject> About = nullptr;          // null: no object of the scene
    std::optional<Vec3> Place = std::nullopt;  // that the text names
};

// The left and the bottom of the editing view: what can be done to the scene, the keys, and the last messages.
class Toolbar {
public:
    Toolbar(EditingView& view, ui::ScreenBuilder& screen);

    std::string TypedPath() const;
    void ShowPath();
    void ListTemplates();                   // after a change, which may have made one
    void Say(std::vector<Notice> notices);  // the first one, from which a button leads to the others
    bool HasMessage() const { return !notices_.empty(); }
    void Update();
    void ShowOrHideKeys();

private:
    void AddCommands(const ui::Box& plate);
    void AddKeptWork(const ui::Box& plate);
    void AddKeys(const ui::Box& plate);
    void ShowNotice(size_t number);

    EditingView& view_;
    Ref<ui::TextField> path_;
    Ref<ui::Dropdown> templates_;
    Ref<ui::Button> save_, place_, pen_;
    Ref<SceneObject> allKeys_, keys_, penKeys_, placeKeys_, lineKeys_, message_, buttons_, kept_;
    Ref<ui::Label> words_, keptWords_;
    Ref<ui::Button> show_, next_;
    Playtest playtest_;
    std::vector<Notice> notices_;
    size_t notice_ = 0;
};

}  // namespace city
