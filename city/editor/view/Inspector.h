#pragma once

#include "city/City.h"
#include "engine/scene/Fields.h"
#include "engine/ui/Blocks.h"

#include <set>

namespace city {

class EditingView;

// The panel of the editing view: the actions and the described fields of what is picked, and the objects below it. While
// nothing is picked it lists the scene. It keeps no values: after each change it is built anew.
class Inspector {
public:
    Inspector(EditingView& view, ui::ScreenBuilder& screen);

    struct Offering {
        std::string Question;
        std::vector<std::string> Options;
        std::function<void(const std::string&)> Take;
    };

    void Refresh() { isStale_ = true; }
    void Offer(Offering offering);  // until something is picked
    bool IsOffering() const { return offered_.has_value(); }
    void TakeTypedValues();  // of the fields that the keyboard has left
    void Update();

private:
    // A field, or a part of one. Its address is looked up for each use, since a change may move or destroy it.
    struct Value {
        const FieldType* Type = nullptr;
        const Field* Described = nullptr;  // has the range; for an element, that of its list
        std::string Key;                   // says whether it is unfolded
        std::function<void*()> Find;       // null when it is gone
        std::function<void(const Field&)> Changed;
    };
    struct Typed {
        Ref<ui::TextField> Control;
        std::string Shown;
        std::function<void(const std::string&)> Take;
    };

    void LeaveRoomToDraw();
    void Build();
    bool AddFoldOfAll(const ui::Box& header);
    void AddOffering();
    void AddFirstLanes();
    void AddObject(SceneObject& object);
    void AddPlace(Object& picked);
    void AddComponent(Component& component, bool isPicked);
    void AddActions(const ui::Box& box, Component& component);
    void AddNewObject(SceneObject* parent);
    void GiveComponent(SceneObject& object, const std::string& name);
    void AddLinks(std::span<SceneObject* const> objects);
    void AddFields(const ui::Box& box, const TypeInfo& type, const Value& owner, bool unfoldsFirst);
    void AddValue(const ui::Box& box, const std::string& title, const Value& value, bool isUnfolded);
    void AddList(const ui::Box& box, const Value& list);
    void AddReference(const ui::Box& box, const std::string& title, const Value& value);
    void AddText(const ui::Box& row, std::string text, std::function<void(const std::string&)> take);
    std::optional<ui::Box> AddFold(const ui::Box& box, const std::string& title, const std::string& key, bool isUnfolded);

    void OnClick(ui::Button& button, std::function<void()> work);
    void Change(const Value& value, const std::function<bool(void*)>& write);
    void Write(const Value& value, const std::string& text);

    EditingView& view_;
    ui::Box body_;
    Ref<Object> shown_;
    std::set<std::string> flipped_;  // folds that are not as they begin
    std::string unfolded_;           // by the last click
    std::vector<Ref<SceneObject>> toShow_;
    std::vector<Typed> typed_;
    std::optional<Offering> offered_;
    bool isStale_ = true, isFolded_ = false;
};

}  // namespace city
