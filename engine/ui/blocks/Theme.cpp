/*
 * Gives the interface its colors and sizes. The description at the top names the values of the
 * asset and the ranges of its numbers, and the blocks that build labels, icons and bars read them
 * through Current() while they make something. Current() and Edit() share one theme for each peer,
 * which the first call loads, so nobody has to set it up beforehand. Of() turns a Tone, which is
 * what callers choose, into one of the colors.
 */
#include "engine/ui/Theme.h"

#include "engine/scene/Describe.h"

namespace engine::ui {

ASSET(Theme) {
    field("panel", &Theme::panel).Help("Pages and plates");
    field("card", &Theme::card).Help("A group on a panel, and dialogs");
    field("popup", &Theme::popup).Help("Tooltips and the lists of dropdowns");
    field("control", &Theme::control);
    field("text", &Theme::text);
    field("note", &Theme::note);
    field("accent", &Theme::accent).Help("What is chosen, and the one main button of a screen");
    field("good", &Theme::good);
    field("bad", &Theme::bad);
    field("blue", &Theme::blue);
    field("shade", &Theme::shade).Help("Darkens what lies behind a dialog");
    field("backdropTint", &Theme::backdropTint).Help("Darkens the picture behind a page that does not show the scene");
    field("rim", &Theme::rim).Help("Around text that stands on no panel");
    field("hovered", &Theme::hovered).Help("Is laid over a control");
    field("pressed", &Theme::pressed).Help("Is laid over a control");
    field("disabledOpacity", &Theme::disabledOpacity).Range(0, 1);
    field("colorNames", &Theme::colorNames).Help("What <color=name> means in a text");

    // What is described through this shares one range, in which 0 is allowed. The field is
    // returned so that Help() can be chained to it.
    const auto length = [&](std::string_view name, float Theme::*member) { return field(name, member).Range(0, 4096); };
    length("noteSize", &Theme::noteSize);
    length("textSize", &Theme::textSize);
    length("headingSize", &Theme::headingSize);
    length("titleSize", &Theme::titleSize);
    length("iconSize", &Theme::iconSize);
    length("smallGap", &Theme::smallGap);
    length("gap", &Theme::gap);
    length("largeGap", &Theme::largeGap).Help("Also from the edges of the screen");
    length("corner", &Theme::corner);
    length("stroke", &Theme::stroke).Help("Of the caret, the focus ring and the marks of what is chosen");
    length("controlHeight", &Theme::controlHeight);
    length("barHeight", &Theme::barHeight);
    length("slotSize", &Theme::slotSize);
    length("mapSize", &Theme::mapSize);
    length("logHeight", &Theme::logHeight);
    length("captionWidth", &Theme::captionWidth).Help("Of the words on the left of a form");
    length("longCaptionWidth", &Theme::longCaptionWidth);
    length("numberWidth", &Theme::numberWidth).Help("Of a field for a number");
    length("fieldWidth", &Theme::fieldWidth).Help("The least of fields, sliders and bars");
    length("cornerWidth", &Theme::cornerWidth).Help("The most of what sits in a corner, so that the middle stays free");
    length("dialogWidth", &Theme::dialogWidth);
    length("narrowestPage", &Theme::narrowestPage);
    length("widestPage", &Theme::widestPage);
    field("smallestCanvas", &Theme::smallestCanvas).Range(1, 4096);
    field("narrowestCanvas", &Theme::narrowestCanvas).Range(1, 4096).Help("In a window that is higher than wide");
    field("fadeSeconds", &Theme::fadeSeconds).Range(0, 10).Unit("s");
    field("toastSeconds", &Theme::toastSeconds).Range(0, 60).Unit("s");
}

// The same object that Edit() gives, only const, so a change made there shows in the next read
// here.
const Theme& Theme::Current() { return Edit(); }

Theme& Theme::Edit() {
    static PerPeer<Ref<Theme>> theme;
    if (!*theme) *theme = Assets::Load<Theme>("Interface/Theme");
    // Where loading gave nothing, a newly made theme is kept instead, so that there is something
    // to return and later calls don't load again.
    if (!*theme) *theme = Assets::Create<Theme>("Theme");  // the log has said why
    return **theme;
}

Color Theme::Of(Tone tone) const {
    // The tone is the index, so this order must be that of Tone's values.
    const Color colors[] = {text, note, accent, good, bad, blue};
    // A value past the last color gives the last one: 9 becomes min(9, 5) = 5, which is blue.
    return colors[std::min(static_cast<size_t>(tone), std::size(colors) - 1)];
}

}  // namespace engine::ui
