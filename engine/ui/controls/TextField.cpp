/*
 * Lets a player edit one line of text by keys, pointer and clipboard. text_ holds the text as
 * UTF-8, while a LineEditor exists only during focus: OnFocusChanged makes and drops it. OnKey
 * lets the editor apply a stroke and hands the result to SetText, which tells the listeners.
 * Present then brings label, caret and selection in line with the text and the editor.
 */
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Controls.h"
#include "engine/ui/controls/LineEditor.h"
#include "engine/ui/layout/Sheets.h"

namespace engine::ui {

namespace {

constexpr double BlinkSeconds = 1.1;

double Now() { return Stage::Current().Time.Now().UnscaledElapsed; }

// As of the last layout: a widget must not ask for a new one while it is being read.
std::optional<float> LastWidthOf(const SceneObject& element) {
    const Canvas* canvas = element.GetInParents<Canvas>();
    const Node* node = canvas ? canvas->GetSheet().Find(element) : nullptr;
    return node ? std::optional(node->Size.x) : std::nullopt;
}

}  // namespace

COMPONENT(TextField) {
    field.Base<Control>();
    field("isPassword", &TextField::isPassword);
    field("mostLetters", &TextField::mostLetters).Range(0, 100000);
    field("isNumber", &TextField::isNumber);
    field("label", &TextField::label);
    field("placeholder", &TextField::placeholder);
    field("caret", &TextField::caret);
    field("selection", &TextField::selection);
    field("text", &TextField::text_);
}

TextField::TextField() = default;
TextField::~TextField() = default;

// A pad only marks it, and types with letters on the screen.
bool TextField::IsLeftByEscape() const { return !Input::Current().IsPadInHand() && !isOffered_; }

void TextField::Offer() {
    Focus();
    // Set after Focus, because OnFocusChanged clears it.
    isOffered_ = HasFocus();
}

void TextField::SetText(std::string text) {
    if (text == text_) return;
    text_ = text;
    // An editor that already has these letters is kept, as after a key; a new one would lose the
    // undo steps and put the caret at the end.
    if (editor_ && EncodeUtf8(editor_->Letters()) != text) editor_ = std::make_unique<LineEditor>(DecodeUtf8(text));
    Changed(text);
}

void TextField::OnFocusChanged() {
    scrolled_ = 0;
    lastEdit_ = Now();
    isOffered_ = false;
    if (!HasFocus()) {
        // Nothing is lost with the editor but its undo steps, caret and selection, since OnKey has
        // written each change to text_.
        editor_.reset();
        return Input::Current().GiveKeyboardBack(*this);
    }
    editor_ = std::make_unique<LineEditor>(DecodeUtf8(text_));
    editor_->SelectAll();
    Input::Current().TakeKeyboard(*this);
}

void TextField::OnPointerDown(const Pointer& pointer) {
    if (!Heeds(pointer)) return;
    // Read before Focus, which changes the answer.
    wasEntered_ = !HasFocus();
    isOffered_ = false;
    const bool extends = !wasEntered_ && Input::Current().IsShiftDown();
    Focus();
    // On entering, this replaces the selection of the whole text made by OnFocusChanged.
    if (editor_) editor_->PlaceCaret(LetterAt(pointer.Position), extends);
    lastEdit_ = Now();
}

void TextField::OnClick(const Pointer& pointer) {
    // The press has just dropped that selection; a click that enters a number field restores it,
    // so typing replaces the number.
    if (Heeds(pointer) && isNumber && wasEntered_ && editor_) editor_->SelectAll();
}

// A finger that drags means to scroll.
bool TextField::TakesDrag(const Pointer& pointer) const { return Heeds(pointer) && pointer.Id == PointerReport::Mouse; }

void TextField::OnDrag(const Pointer& pointer) {
    if (editor_) editor_->PlaceCaret(LetterAt(pointer.Position), /*extendsSelection=*/true);
}

size_t TextField::LetterAt(Vec2 screenPoint) {
    // The label may lag behind text_, and letters are measured in what it shows.
    ShowText();
    const Canvas* canvas = Owner().GetInParents<Canvas>();
    const Node* node = canvas ? canvas->GetSheet().Find(label->Owner()) : nullptr;  // as the player saw it
    if (!node) return editor_->Caret();
    const float at = node->Place.Back(screenPoint).x / label->size;
    const ShapedText& shaped = label->Shaped();
    // Stops at the first letter whose middle is not left of the point. With pens at 0, 10 and 20,
    // a point at 7 gives 1 and one at 4 gives 0.
    size_t letter = 0;
    while (letter < editor_->Letters().size() && shaped.PenBefore(letter) + shaped.PenBefore(letter + 1) < 2 * at) ++letter;
    return letter;
}

void TextField::OnKey(const Keystroke& stroke) {
    if (isOffered_ && stroke.Pressed == Key::Return) return;  // FocusKeys press the main button
    isOffered_ = false;
    if (stroke.Pressed == Key::Return || stroke.Pressed == Key::KeypadEnter) {
        // This drops the editor, so the lines further down that use it must not run.
        Unfocus();
        return Submitted(std::string(text_));  // a listener may empty the field
    }
    lastEdit_ = Now();
    if (stroke.Control) UseClipboard(stroke.Pressed);
    else if (stroke.Shift && stroke.Pressed == Key::Insert) UseClipboard(Key::V);
    editor_->Insert(DecodeUtf8(stroke.Text), static_cast<size_t>(mostLetters));
    editor_->Press(stroke);
    SetText(EncodeUtf8(editor_->Letters()));
}

void TextField::UseClipboard(Key key) {
    Input& input = Input::Current();
    if (key == Key::V) editor_->Insert(DecodeUtf8(input.Clipboard()), static_cast<size_t>(mostLetters));
    const auto [first, end] = editor_->Selection();
    // A password is not copied, and with nothing selected the old clipboard is kept.
    if ((key != Key::C && key != Key::X) || isPassword || first == end) return;
    input.Copy(EncodeUtf8(editor_->Letters().substr(first, end - first)));
    if (key == Key::X) editor_->DeleteSelection();
}

void TextField::Present() {
    if (!label || !placeholder || !caret || !selection) return;
    ShowText();
    placeholder->Owner().SetActive(text_.empty());
    caret->Owner().SetActive(HasFocus());
    selection->Owner().SetActive(HasFocus());
    if (editor_) ShowCaret();
    if (Rect* rect = label->Owner().Get<Rect>()) {
        rect->fitsWidth = HasFocus();
        rect->position.x = -scrolled_;
    }
}

// While it is edited, a long text runs on behind the field's ends.
void TextField::ShowText() {
    if (isPassword) label->text = EncodeUtf8(std::u32string(DecodeUtf8(text_).size(), U'•'));
    else label->text = text_;
    label->overflow = HasFocus() ? Overflow::RunsOn : Overflow::Ellipsis;
}

void TextField::ShowCaret() {
    const auto placeOf = [&](size_t letter) { return label->Shaped().PenBefore(letter) * label->size; };
    const float at = placeOf(editor_->Caret());
    if (const std::optional<float> view = LastWidthOf(*label->Owner().Parent())) {
        const float room = std::max(*view - caret->size.x, 0.0f),
                    most = std::max(placeOf(editor_->Letters().size()) - room, 0.0f);
        // Scrolls just far enough to show the caret, and not past the text's end. With room 100, a
        // text of 250 and the caret at 180, 0 becomes 80 and the caret stands at 100.
        scrolled_ = std::min(std::clamp(scrolled_, at - room, at), most);
    }
    const auto [first, end] = editor_->Selection();
    caret->position.x = at - scrolled_;
    // Counted from the last edit, so the caret shows for the first 0.55 seconds after a key.
    caret->opacity = std::fmod(Now() - lastEdit_, BlinkSeconds) < BlinkSeconds / 2 ? 1 : 0;
    selection->position.x = placeOf(first) - scrolled_;
    selection->size.x = placeOf(end) - placeOf(first);
}

}  // namespace engine::ui
