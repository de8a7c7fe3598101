// Types into a text field for a player who holds the pad.
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/KeyWords.h"

namespace engine::ui {

namespace {

// Each row holds ten ASCII signs, so one char is one sign, and SetLarge finds a button's sign by
// dividing its index.
struct Layer {
    std::string_view Rows[4];
};
constexpr Layer Small{{"1234567890", "qwertyuiop", "asdfghjkl@", "zxcvbnm.-_"}},
    Large{{"!?#$%&/()=", "QWERTYUIOP", "ASDFGHJKL+", "ZXCVBNM:,*"}};

}  // namespace

// The keyboard keeps no text of its own: Append and Erase read the field, change its end and set
// it again, and Show copies the result into the heading.
class ScreenKeyboard final : public Component {
public:
    Ref<Panel> panel;
    Ref<Label> shown;
    std::vector<Ref<Button>> signs;  // row by row
    Ref<Button> shift, blank, erase, done;

    void OnCreate() override {
        // The text is read at the press, so the listeners stay valid when SetLarge changes the
        // letters.
        for (const Ref<Button>& sign : signs) sign->Clicked.Add(this, [this, sign] { Append(sign->label->text); });
        shift->Clicked.Add(this, [this] { PressShift(); });
        blank->Clicked.Add(this, [this] { Append(" "); });
        erase->Clicked.Add(this, [this] { Erase(); });
        done->Clicked.Add(this, [this] { End(); });
    }

    void Open(TextField& field) {
        field_ = field;
        SetLarge(false);
        panel->Show();
        signs.front()->Focus();
        Show();
    }

    // Close leaves field_ as it is, so the panel must be shown as well.
    bool IsOpenFor(const TextField& field) const { return field_ == &field && panel->IsShown(); }

    // Whoever touches the keys or the mouse types with them.
    void OnFrame() override {
        if (!panel->IsShown()) return;
        const Input& input = Input::Current();
        // Comes before the pad's buttons, since those use field_ without a check.
        if (!field_ || !input.IsPadInHand() || Control::TookEscape()) return Close();
        if (input.WasPressed(PadButton::West)) Erase();
        if (input.WasPressed(PadButton::North)) Append(" ");
        if (input.WasPressed(PadButton::LeftTrigger)) PressShift();
        if (input.WasPressed(PadButton::RightTrigger)) End();
    }

private:
    void Append(const std::string& sign) {
        // Counts letters and not bytes, as mostLetters does; a full field also leaves Shift as it
        // is.
        if (std::ssize(DecodeUtf8(field_->Text())) >= field_->mostLetters) return;
        field_->SetText(field_->Text() + sign);
        // A blank doesn't use up a single Shift.
        if (sign != " " && !isLocked_) SetLarge(false);
        Show();
    }
    void Erase() {
        // Decoded first, so that a whole letter goes and not just the last byte of one.
        std::u32string letters = DecodeUtf8(field_->Text());
        if (letters.empty()) return;
        letters.pop_back();
        field_->SetText(EncodeUtf8(letters));
        Show();
    }
    void Show() {
        std::string dots;
        for (size_t i = 0; i < DecodeUtf8(field_->Text()).size(); ++i) dots += "•";
        shown->text = (field_->isPassword ? dots : field_->Text()) + "_";
    }
    // It counts for one sign, and pressed twice until it is pressed again.
    void PressShift() {
        // From small letters the first press gives one large sign, the second locks, and the third
        // goes back to small.
        const bool locks = shift->isChosen && !isLocked_;
        SetLarge(locks || !shift->isChosen);
        // Set after SetLarge, which clears it.
        isLocked_ = locks;
        shift->label->text = locks ? "SHIFT" : "Shift";
    }
    void SetLarge(bool isLarge) {
        isLocked_ = false;
        shift->isChosen = isLarge;
        for (size_t i = 0; i < signs.size(); ++i) {
            // Button 23 is in row 23 / 10 = 2 at place 23 % 10 = 3, which is f or F.
            const std::string_view row = (isLarge ? Large : Small).Rows[i / Small.Rows[0].size()];
            signs[i]->label->text = row[i % row.size()];
        }
    }
    void End() {
        Close();
        if (field_ && field_->isSent) field_->OnKey({.Pressed = Key::Return});
    }
    // A line that is not sent is given up.
    void Close() {
        panel->Hide();
        // Someone who took up the keys goes on typing in the field, so it gets the focus; a sent
        // field gets none while the pad is in hand.
        if (field_ && !(field_->isSent && Input::Current().IsPadInHand())) field_->Focus();
    }

    Ref<TextField> field_;
    bool isLocked_ = false;  // large letters
};
COMPONENT(ScreenKeyboard) {}

SCREEN(ScreenKeyboard) {
    const Box dialog = screen.Dialog("Type with the pad");
    Ref(dialog.Object().GetInParents<Canvas>(/*includeInactive=*/true))->order =
        Canvas::PopupOrder;  // the field may lie in a dialog
    self.panel = dialog.Panel();
    self.shown = dialog.Heading({});
    const auto add = [](const Box& row, std::string text) {
        Button& button = row.Button(std::move(text));
        Box(button.Owner()).Wide();
        button.takesEscape = true;
        return Ref(button);
    };
    for (const std::string_view signs : Small.Rows) {
        const Box row = dialog.Row();
        // Added row by row, as the index arithmetic in SetLarge needs.
        for (const char sign : signs) self.signs.push_back(add(row, std::string(1, sign)));
    }
    const Box row = dialog.Row();
    self.shift = add(row, "Shift");
    self.blank = add(row, "Blank");
    self.erase = add(row, "Delete");
    self.done = add(row, "Done");
    self.done->isMain = true;
    KeyWords::Set(dialog.Note({}), "{|West} deletes, {|North} is a blank, {|LeftTrigger} is Shift, {|RightTrigger} ends.");
}

// The fields of a stage share one keyboard, made at the first call and found again later.
void TextField::TypeByPad() {
    ScreenKeyboard* known = GetStage().FindFirst<ScreenKeyboard>();
    ScreenKeyboard& keyboard = known ? *known : GetStage().Create("Keyboard").Add<ScreenKeyboard>();
    keyboard.Open(*this);
}

bool TextField::IsTypedByPad() const {
    const ScreenKeyboard* keyboard = GetStage().FindFirst<ScreenKeyboard>();
    return keyboard && keyboard->IsOpenFor(*this);
}

}  // namespace engine::ui
