/*
 * Registers the fields of a label and keeps its letters, colours and lines between calls. Shaped
 * compares the fields with those it last worked from and, if they differ, rebuilds and drops the
 * lines. Lines and Colors go through it first, so fields can be changed directly, without a
 * notice.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Elements.h"
#include "engine/ui/elements/ColorMarks.h"

namespace engine::ui {

COMPONENT(Label) {
    field("text", &Label::text);
    field("color", &Label::color);
    field("size", &Label::size);
    field("face", &Label::face);
    field("digits", &Label::digits);
    field("overflow", &Label::overflow);
    field("align", &Label::align);
    field("hasColorMarks", &Label::hasColorMarks);
    field("hasRim", &Label::hasRim);
}

// Lines are arranged in ems and scaled here, so a new size needs no new shaping.
Vec2 Label::Measure(float width) const { return Lines(width).Size * size; }

std::string Label::PlainText() const { return EncodeUtf8(LettersOf(*this).Letters); }

const ShapedText& Label::Shaped() const {
    const bool isKnown =
        source_.Text == text && source_.Face == face && source_.Numbers == digits && source_.HasColorMarks == hasColorMarks;
    if (isKnown) return shaped_;
    source_ = {text, face, digits, hasColorMarks};
    MarkedText marked = LettersOf(*this);
    colors_ = std::move(marked.Colors);
    shaped_ = ShapedText(std::move(marked.Letters), face, digits);
    linesFor_.reset();
    return shaped_;
}

const TextBlock& Label::Lines(float width) const {
    const ShapedText& shaped = Shaped();
    // All widths that hold the text give the same lines.
    const std::pair wanted(std::min(shaped.Width(), width / size), overflow);
    if (linesFor_ != wanted) lines_ = shaped.Arrange(wanted.first, overflow);
    linesFor_ = wanted;
    return lines_;
}

std::span<const ColorChange> Label::Colors() const {
    Shaped();
    return colors_;
}

}  // namespace engine::ui
