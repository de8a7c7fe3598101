#pragma once

#include <memory>
#include <string>

namespace engine {
struct Keystroke;
}

namespace engine::ui {

// One line of letters with a caret, a selection and undo. It knows nothing of fonts or the screen.
class LineEditor {
public:
    explicit LineEditor(std::u32string letters);  // with the caret at the end
    ~LineEditor();

    const std::u32string& Letters() const;
    size_t Caret() const;
    struct Range {
        size_t First = 0, End = 0;
    };
    Range Selection() const;

    void PlaceCaret(size_t letter, bool extendsSelection);
    void SelectAll();
    void DeleteSelection();
    // In place of the selection, as much as there is room for. Line breaks become blanks; other control codes are dropped.
    void Insert(std::u32string_view letters, size_t mostLetters);
    void Press(const Keystroke& stroke);  // keys that move, delete or undo; others do nothing

private:
    struct Inside;
    std::unique_ptr<Inside> inside_;
};

}  // namespace engine::ui
