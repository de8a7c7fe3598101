#pragma once

#include "engine/scene/Event.h"
#include "engine/ui/Elements.h"
#include "engine/ui/Pointer.h"

namespace engine {
struct Keystroke;
enum class Key : uint16_t;
}  // namespace engine

// Each control raises `Changed` exactly when its value changes, also when the program sets it. A copy has no listeners.
namespace engine::ui {

bool IsSideways(Key key);  // Left or Right

// Something that a player works. Tab moves the focus on from one that has it; Escape and a press elsewhere end it.
class Control : public Widget, public PressListener {
public:
    bool interactable = true;
    bool isEntry = false;       // FocusKeys begin here while none has the focus
    bool leadsOut = false;      // ... and not here: it leaves, or deletes something
    bool looksFocused = false;  // whoever has the keyboard: a picture can then show several that way

    static Control* Focused();  // null while none has the focus
    // This frame's Escape has closed a list or left a field. The game hears it too, and need not go back for it as well.
    static bool TookEscape();
    bool HasFocus() const { return Focused() == this; }
    void Focus();
    void Unfocus();

    virtual void OnKey(const Keystroke&) {}                // while it has the focus
    virtual bool IsLeftByEscape() const { return false; }  // and the game need not go back for it as well
    virtual bool UsesArrow(Key) const { return false; }    // this arrow key changes it, and doesn't lead on
    void OnDisable() override { Unfocus(); }

protected:
    bool Heeds(const Pointer& pointer) const { return interactable && pointer.Button == MouseButton::Left; }
    virtual void OnFocusChanged() {}
};

// A control that does one thing on a click, Return or Space.
class Clickable : public Control {
public:
    void OnClick(const Pointer& pointer) override;
    void OnKey(const Keystroke& stroke) override;

protected:
    virtual void Act() = 0;
};

class Button : public Clickable {
public:
    Ref<Label> label;
    bool isChosen = false;
    bool isMain = false;       // it has the accent's colour while it can be clicked
    bool isTab = false;        // the pad's shoulder buttons go from one to the next
    bool takesEscape = false;  // with the focus it does, and what lies behind does not go back
    Ref<SceneObject> mark;     // is active while it is chosen
    Event<> Clicked;

    void Present() override;
    bool IsLeftByEscape() const override { return takesEscape; }

protected:
    void Act() override { Clicked(); }
};

// A place for an item. Its parts show nothing until they are given something.
class Slot final : public Button {
public:
    Ref<Image> picture;
    Ref<Label> amount;
    Ref<Image> badge;     // a bar in the colour of the item's rarity
    Ref<Image> cooldown;  // set its fill
};

class Toggle final : public Clickable {
public:
    Ref<Image> track, knob;
    Event<bool> Changed;

    bool IsOn() const { return isOn_; }
    void SetOn(bool isOn);
    void Present() override;
    void OnKey(const Keystroke& stroke) override;
    bool UsesArrow(Key key) const override { return IsSideways(key); }

private:
    friend void DescribeFields(FieldList<Toggle>& field);
    void Act() override { SetOn(!isOn_); }
    bool isOn_ = false;
};

class Slider final : public Control, public DragListener {
public:
    Ref<Rect> track, filled, knob;
    Event<float> Changed;

    float Value() const { return value_; }
    void SetValue(float value);  // clamps and rounds first
    float Min() const { return min_; }
    float Max() const { return max_; }
    void SetRange(float min, float max);
    void SetWholeNumbers(bool areWhole);

    void Present() override;
    void OnPointerDown(const Pointer& pointer) override { OnDrag(pointer); }
    bool HasDragThreshold() const override { return false; }
    void OnDrag(const Pointer& pointer) override;
    void OnKey(const Keystroke& stroke) override;
    bool UsesArrow(Key key) const override { return IsSideways(key); }

private:
    friend void DescribeFields(FieldList<Slider>& field);
    float value_ = 0, min_ = 0, max_ = 1;
    bool wholeNumbers_ = false;
};

class Dropdown final : public Clickable {
public:
    Ref<Label> label;
    Event<int> Changed;

    int Value() const { return value_; }  // a place in the options; -1 is none
    void SetValue(int value);
    const std::vector<std::string>& Options() const { return options_; }
    bool IsLeftByEscape() const override { return static_cast<bool>(list_); }
    bool UsesArrow(Key key) const override { return list_ || IsSideways(key); }
    void SetOptions(std::vector<std::string> options);

    void Present() override;
    void OnKey(const Keystroke& stroke) override;
    void OnFrame() override;
    void OnDisable() override;

private:
    friend void DescribeFields(FieldList<Dropdown>& field);
    void Act() override;
    void OnFocusChanged() override { Close(); }
    void Open();
    void PlaceList();
    void Mark(int option);
    void Close();
    std::vector<std::string> options_;
    int value_ = 0;
    Ref<SceneObject> list_;          // while it is open
    std::vector<Ref<Button>> rows_;  // of the list, in the order of the options
    int marked_ = -1;                // what Return takes from the list
};

class LineEditor;

// One line of text. While it has the focus, only Return and Escape reach the game.
class TextField final : public Control, public DragListener {
public:
    bool isPassword = false;  // shows dots, and cannot be copied from
    int mostLetters = 256;    // that a player can enter
    bool isSent = false;      // by Return, as a line of a chat is. So does Done of the letters on the screen
    bool isNumber = false;    // the click that enters it selects all of it, so that typing replaces it
    Ref<Label> label, placeholder;
    Ref<Rect> caret, selection;
    Event<const std::string&> Changed;
    Event<const std::string&> Submitted;  // Return, which also ends the focus

    TextField();
    ~TextField() override;
    const std::string& Text() const { return text_; }
    bool IsLeftByEscape() const override;
    void SetText(std::string text);
    void Offer();  // it has the focus, but until the player types, Return and Escape do what they do without it
    bool IsOffered() const { return isOffered_; }
    void TypeByPad();           // opens letters on the screen
    bool IsTypedByPad() const;  // they have the focus instead of it

    void Present() override;
    void OnPointerDown(const Pointer& pointer) override;
    void OnClick(const Pointer& pointer) override;
    bool TakesDrag(const Pointer& pointer) const override;
    void OnDrag(const Pointer& pointer) override;
    void OnKey(const Keystroke& stroke) override;
    bool UsesArrow(Key key) const override { return IsSideways(key); }

private:
    friend void DescribeFields(FieldList<TextField>& field);
    void OnFocusChanged() override;
    void ShowText();
    void ShowCaret();
    size_t LetterAt(Vec2 screenPoint);
    void UseClipboard(Key key);

    std::string text_;
    std::unique_ptr<LineEditor> editor_;  // while it has the focus
    float scrolled_ = 0;                  // units of the text that lie left of the view
    double lastEdit_ = 0;                 // the caret blinks from then on
    bool wasEntered_ = false;             // by the last press
    bool isOffered_ = false;
};

// Lets the children of its Layout be longer than it is: sideways for a row, else up and down. They are cut off at its
// ends, and its bar lies just outside of it. The wheel, a drag and the bar move it.
class ScrollView final : public Component, public DragListener {
public:
    Event<float> Changed;

    // 1 is the top or the left end, 0 the bottom or the right one. A view at 0 stays there when its content grows.
    float Position() const { return position_; }
    void SetPosition(float position);
    void ScrollBy(float units);             // towards the end; as of the last layout
    float Range() const { return range_; }  // how far it can scroll, as of the last layout
    float Offset() const { return (1 - position_) * range_; }
    void SetRange(float range);  // called by the layout

    void OnLateFrame() override { Report(); }
    bool TakesDrag(const Pointer&) const override { return range_ > 0; }
    void OnDrag(const Pointer& pointer) override;

private:
    friend void DescribeFields(FieldList<ScrollView>& field);
    void Report();
    float position_ = 1, reported_ = 1;
    float range_ = 0;
    bool isPlacedByHand_ = false;  // since the last layout
};

// A row of buttons, each with a page that is active while it is chosen.
class Tabs final : public Component {
public:
    std::vector<Ref<Button>> buttons;
    std::vector<Ref<SceneObject>> pages;
    Event<int> Changed;

    int Value() const { return value_; }
    void SetValue(int value);
    void OnStart() override;

private:
    friend void DescribeFields(FieldList<Tabs>& field);
    int value_ = 0;
};

// A caption with the controls that it names.
class FormRow final : public Component {
public:
    Ref<Label> caption;
};

}  // namespace engine::ui
