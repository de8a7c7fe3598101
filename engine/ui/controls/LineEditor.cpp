/*
 * Edits one line of UTF-32 letters by lending a std::u32string to stb_textedit, which works out
 * caret moves, deletions, selection and undo. The macros must stand before the second include,
 * because the implementation is compiled from them there. Press turns a keystroke into one of
 * stb's key codes, Insert cleans text before it is pasted, and PlaceCaret writes the state
 * directly. They all work on the one Inside, whose state holds indices into its letters, so the
 * two have to change together.
 */
#include "engine/ui/controls/LineEditor.h"

#include "engine/input/Input.h"

#include <cstring>

// Set before the first include, since the undo buffer in STB_TexteditState is declared with this
// type.
#define STB_TEXTEDIT_CHARTYPE char32_t
#include <stb/stb_textedit.h>

namespace {

// clang-format off
enum EditKey {
    // The codes run from 1 to 16, so the bit 64 for Shift can be added to each without a clash:
    // KeyLeft with Shift is 65.
    KeyLeft = 1, KeyRight, KeyUp, KeyDown, KeyPageUp, KeyPageDown, KeyLineStart, KeyLineEnd, KeyTextStart, KeyTextEnd,
    KeyDelete, KeyBackspace, KeyUndo, KeyRedo, KeyWordLeft, KeyWordRight, KeyShift = 64
};
// clang-format on

int CountOf(const std::u32string* letters) { return static_cast<int>(letters->size()); }

}  // namespace

// What stb_textedit asks of its user. Clicks are resolved by the caller, so every letter counts as one unit wide.
#define STB_TEXTEDIT_STRING std::u32string
#define STB_TEXTEDIT_STRINGLEN(letters) CountOf(letters)
#define STB_TEXTEDIT_LAYOUTROW(row, letters, first) (*(row) = {.num_chars = CountOf(letters) - (first)})
#define STB_TEXTEDIT_GETWIDTH(letters, first, i) 1.0f
// No key stands for text, so stb_textedit_key inserts nothing by itself; typed letters come in
// through Insert.
#define STB_TEXTEDIT_KEYTOTEXT(key) (-1)
#define STB_TEXTEDIT_GETCHAR(letters, i) (*(letters))[i]
#define STB_TEXTEDIT_NEWLINE U'\n'
// Words end at blanks alone, so a step by word passes over a-b in one go.
#define STB_TEXTEDIT_IS_SPACE(letter) ((letter) == U' ')
#define STB_TEXTEDIT_DELETECHARS(letters, i, count) (letters)->erase(i, count)
// The comma yields true because stb takes the result as whether the insertion worked.
#define STB_TEXTEDIT_INSERTCHARS(letters, i, fresh, count) ((letters)->insert(i, fresh, count), true)
#define STB_TEXTEDIT_K_SHIFT KeyShift
#define STB_TEXTEDIT_K_LEFT KeyLeft
#define STB_TEXTEDIT_K_RIGHT KeyRight
#define STB_TEXTEDIT_K_UP KeyUp
#define STB_TEXTEDIT_K_DOWN KeyDown
#define STB_TEXTEDIT_K_PGUP KeyPageUp
#define STB_TEXTEDIT_K_PGDOWN KeyPageDown
#define STB_TEXTEDIT_K_LINESTART KeyLineStart
#define STB_TEXTEDIT_K_LINEEND KeyLineEnd
#define STB_TEXTEDIT_K_TEXTSTART KeyTextStart
#define STB_TEXTEDIT_K_TEXTEND KeyTextEnd
#define STB_TEXTEDIT_K_DELETE KeyDelete
#define STB_TEXTEDIT_K_BACKSPACE KeyBackspace
#define STB_TEXTEDIT_K_UNDO KeyUndo
#define STB_TEXTEDIT_K_REDO KeyRedo
#define STB_TEXTEDIT_K_WORDLEFT KeyWordLeft
#define STB_TEXTEDIT_K_WORDRIGHT KeyWordRight
#define STB_TEXTEDIT_IMPLEMENTATION
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_textedit.h>
#pragma GCC diagnostic pop

namespace engine::ui {

namespace {

std::optional<int> EditKeyOf(const Keystroke& stroke) {
    const int shift = stroke.Shift ? KeyShift : 0;
    switch (stroke.Pressed) {
        case Key::Left:
            return (stroke.Control ? KeyWordLeft : KeyLeft) | shift;
        case Key::Right:
            return (stroke.Control ? KeyWordRight : KeyRight) | shift;
        case Key::Home:
            return KeyTextStart | shift;
        case Key::End:
            return KeyTextEnd | shift;
        case Key::Delete:
            return KeyDelete;
        case Key::Backspace:
            return KeyBackspace;
        case Key::Z:
            return stroke.Control ? std::optional<int>(stroke.Shift ? KeyRedo : KeyUndo) : std::nullopt;
        case Key::Y:
            return stroke.Control ? std::optional<int>(KeyRedo) : std::nullopt;
        default:
            return std::nullopt;
    }
}

bool IsControlCode(char32_t letter) { return letter < 0x20 || (letter >= 0x7F && letter < 0xA0); }

}  // namespace

struct LineEditor::Inside {
    std::u32string Letters;
    STB_TexteditState State;
};

LineEditor::LineEditor(std::u32string letters) : inside_(std::make_unique<Inside>()) {
    inside_->Letters = std::move(letters);
    stb_textedit_initialize_state(&inside_->State, /*is_single_line=*/1);
    PlaceCaret(Letters().size(), /*extendsSelection=*/false);
}

// Stands here because Inside is incomplete in the header, and unique_ptr needs its full type to
// delete it.
LineEditor::~LineEditor() = default;

const std::u32string& LineEditor::Letters() const { return inside_->Letters; }

size_t LineEditor::Caret() const { return std::min(static_cast<size_t>(inside_->State.cursor), Letters().size()); }

// stb keeps the ends in the order they were selected in, so a selection drawn to the left has its
// start behind its end; here they come out sorted.
LineEditor::Range LineEditor::Selection() const {
    const auto [first, end] = std::minmax(inside_->State.select_start, inside_->State.select_end);
    return {std::min(static_cast<size_t>(first), Letters().size()), std::min(static_cast<size_t>(end), Letters().size())};
}

void LineEditor::PlaceCaret(size_t letter, bool extendsSelection) {
    STB_TexteditState& state = inside_->State;
    // With nothing selected, a selection grows from the caret: at 5, extending to 2 gives start 5
    // and end 2, which Selection returns as 2 to 5.
    if (state.select_start == state.select_end) state.select_start = state.cursor;
    state.cursor = state.select_end = static_cast<int>(std::min(letter, Letters().size()));
    if (!extendsSelection) state.select_start = state.cursor;
}

void LineEditor::SelectAll() {
    PlaceCaret(0, /*extendsSelection=*/false);
    PlaceCaret(Letters().size(), /*extendsSelection=*/true);
}

void LineEditor::DeleteSelection() { stb_textedit_cut(&inside_->Letters, &inside_->State); }

void LineEditor::Insert(std::u32string_view letters, size_t mostLetters) {
    // The selected letters are about to go and don't count: with 10 letters, 4 of them selected,
    // and 8 allowed, there is room for 2.
    const size_t kept = Letters().size() - (Selection().End - Selection().First);
    while (letters.ends_with(U'\n')) letters.remove_suffix(1);  // as a line that was copied whole ends
    std::u32string fresh;
    for (const char32_t letter : letters) {
        if (kept + fresh.size() >= mostLetters) break;
        if (letter == U'\n' || letter == U'\t') fresh += U' ';
        else if (!IsControlCode(letter)) fresh += letter;
    }
    // Pasting nothing would still delete the selection, so it stays when no letter is left to
    // insert.
    if (!fresh.empty()) stb_textedit_paste(&inside_->Letters, &inside_->State, fresh.data(), CountOf(&fresh));
}

void LineEditor::Press(const Keystroke& stroke) {
    if (stroke.Control && stroke.Pressed == Key::A) SelectAll();
    else if (const std::optional<int> key = EditKeyOf(stroke)) stb_textedit_key(&inside_->Letters, &inside_->State, *key);
}

}  // namespace engine::ui
