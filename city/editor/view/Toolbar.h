#pragma once

#include "city/City.h"
#include "engine/ui/Blocks.h"

namespace city {

class EditingView;

// The left and the bottom of the editing view: what can be done to the scene, the keys, and the last message.
class Toolbar {
public:
    Toolbar(EditingView& view, ui::ScreenBuilder& screen);

    const std::string& TypedPath() const { return path_->Text(); }
    void Say(std::string text, SceneObject* about);  // null: no object of the scene
    void Update();

private:
    void AddCommands(const ui::Box& plate);
    void AddKeys(const ui::Box& plate);

    EditingView& view_;
    Ref<ui::TextField> path_;
    Ref<ui::Button> save_, pen_;
    Ref<SceneObject> keys_, penKeys_, lineKeys_, message_;
    Ref<ui::Label> words_;
    Ref<ui::Button> show_;
    Ref<SceneObject> about_;
};

}  // namespace city
