// What each first word of a line means.
#include "engine/script/lines/Verbs.h"

#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/script/Script.h"
#include "engine/script/lines/Pointing.h"
#include "engine/ui/Controls.h"
#include "engine/ui/OnScreen.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

namespace engine::script {

namespace {

using Buttons = std::vector<DeviceButton>;

constexpr std::string_view MouseNames[] = {"Left", "Right", "Middle"};

// The index of the name becomes the value of the enum, so `names` must be in the order of its
// values: "Right" is at 1 and gives MouseButton(1).
template <typename Button>
Button Named(std::span<const std::string_view> names, std::string_view name) {
    const auto found = std::ranges::find(names, name);
    if (found == names.end()) throw Mistake(fmt::format("there is no button \"{}\", but {}", name, fmt::join(names, ", ")));
    return static_cast<Button>(found - names.begin());
}

MouseButton ReadMouseButton(Words& words) {
    return words.Left() ? Named<MouseButton>(MouseNames, words.Word("the button")) : MouseButton::Left;
}

Key ReadKey(Words& words) {
    const std::string name = words.Word("a key");
    if (const std::optional<Key> key = FindKey(name)) return *key;
    // A digit is looked up under its longer name: 1 becomes Digit1.
    if (const std::optional<Key> digit = FindKey("Digit" + name)) return *digit;
    throw Mistake(
        fmt::format("there is no key \"{}\". Keys are called W, 1, Space, Return, Escape, Shift, Up, F3 and so on", name));
}

// All words but the last few.
Buttons ReadKeys(Words& words, size_t others) {
    // The first key is read without a look at what is left, so a line without one throws. For
    // `hold W Shift 2` with `others` 1, the loop takes Shift and leaves the 2 for the seconds.
    Buttons keys{ReadKey(words)};
    while (words.Left() > others) keys.push_back(ReadKey(words));
    return keys;
}

float ReadSeconds(Words& words) { return words.Number("the time in seconds", 0, 1e6f); }

Vec2 ReadVector(Words& words, float most) {
    const float x = words.Number("x", -most, most);
    return {x, words.Number("y", -most, most)};
}

// The half frame makes up for rounding in the sum of frame times. Half a second is over at the
// 30th frame of 1/60 s, even if the sum falls a little short of 0.5, and not at the 29th, where it
// is about 0.483.
bool IsOver(const Attempt& attempt, float seconds) { return attempt.Waited + Script::FrameSeconds / 2 >= seconds; }

Step Down(Buttons buttons) {
    return Act([=] { std::ranges::for_each(buttons, [](DeviceButton button) { Input::Current().Press(button); }); });
}

Step Up(Buttons buttons) {
    return Act([=] { std::ranges::for_each(buttons, [](DeviceButton button) { Input::Current().Release(button); }); });
}

// For one frame at least.
Steps HoldFor(const Buttons& buttons, float seconds) {
    // Down ends with Acted, so a frame passes before this is first tried, even for 0 seconds.
    // Waited starts anew when Down ends and so measures the hold. The release stays one single
    // last step, which Script::Interrupt counts on.
    const Step letGo = [seconds, up = Up(buttons)](const Attempt& attempt) {
        return IsOver(attempt, seconds) ? up(attempt) : Outcome::Busy;
    };
    return {Down(buttons), letGo};
}

Steps operator+(Steps first, const Steps& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// PointAt also ends with Acted, so a frame sees the mouse over the element before the button goes
// down.
Steps ClickOn(const Place& place, MouseButton button) { return Steps{PointAt(place, /*toPress=*/true)} + HoldFor({button}, 0); }

// As a keyboard does it: a letter that has a key also presses that key, for one frame.
Steps Typing(std::string_view text) {
    Steps steps;
    while (!text.empty()) {
        // A sign of several bytes must stay whole. For é, the bytes C3 A9, the second matches the
        // mask and length becomes 2.
        size_t length = 1;
        while (length < text.size() && (text[length] & 0xC0) == 0x80) ++length;  // UTF-8 goes on
        const std::string letter(std::exchange(text, text.substr(length)).substr(0, length));
        const auto sign = static_cast<unsigned char>(letter[0]);
        // The cast relies on keys having the code of their lower-case sign, so both A and a press
        // the key of value 'a'. Shift is not pressed for a capital. The sign is unsigned because
        // isalnum is undefined for negative values.
        const Key key = std::isalnum(sign) || sign == ' ' ? static_cast<Key>(std::tolower(sign)) : Key::None;
        steps.push_back(Act([=] {
            Input::Current().Press(key);
            Input::Current().Type(letter);
        }));
        steps.push_back(Up({key}));
    }
    return steps;
}

// The verbs

Steps Click(Words& words) {
    // Read in a statement of its own: the order in which arguments are evaluated is not fixed, and
    // the place stands before the button.
    const Place place = Place::Read(words);
    return ClickOn(place, ReadMouseButton(words));
}

Steps Drag(Words& words) {
    const Place from = Place::Read(words), to = Place::Read(words);
    // The button goes down a frame after the mouse arrives and stays down for the whole glide, so
    // the frames between see a drag.
    return {PointAt(from, /*toPress=*/true), Down({MouseButton::Left}), GlideTo(to), Up({MouseButton::Left})};
}

Steps Type(Words& words) {
    const std::string first = words.Text("the text");
    // A single text goes to whatever has the keyboard now; with two, the first names the field to
    // click.
    if (!words.Left()) return Typing(first);
    const std::string text = words.Text("the text");
    // The click has had its frame by now, so this fails at once instead of waiting for a field
    // that takes text.
    const Step expectField = [=](const Attempt&) -> Outcome {
        if (Input::Current().IsKeyboardTaken()) return Outcome::Done;
        return {Outcome::Failed, fmt::format("\"{}\" takes no text", first)};
    };
    // Control+A selects the old text so that typing replaces it. An empty text types nothing, so
    // Backspace has to remove the selection.
    return ClickOn({.Element = first}, MouseButton::Left) + Steps{expectField} + HoldFor({Key::Control, Key::A}, 0) +
           (text.empty() ? HoldFor({Key::Backspace}, 0) : Typing(text));
}

// All keys go down in the same frame, so `press Control A` is a chord.
Steps Press(Words& words) { return HoldFor(ReadKeys(words, 0), 0); }

Steps Hold(Words& words) {
    const Buttons keys = ReadKeys(words, 1);
    return HoldFor(keys, ReadSeconds(words));
}

Steps Keys(Words& words) {
    // What `keys down` presses stays down over the following lines until something releases it.
    if (words.Take("up")) return {Up(ReadKeys(words, 0))};
    if (!words.Take("down")) throw Mistake("keys go down or up");
    return {Down(ReadKeys(words, 0))};
}

Steps Mouse(Words& words) {
    if (words.Take("down")) return {Down({ReadMouseButton(words)})};
    if (words.Take("up")) return {Up({ReadMouseButton(words)})};
    if (words.Take("wheel"))
        return {Act([notches = words.Number("the notches", -100, 100)] { Input::Current().TurnWheel(notches); })};
    // Take passes over quoted words, so `mouse "up"` glides to an element of that name, while
    // `mouse up` releases a button.
    if (!words.Take("by")) return {GlideTo(Place::Read(words))};
    return {Act([way = ReadVector(words, 1e5f)] {
        Input& input = Input::Current();
        input.MoveMouse(way);
        // Without a known position the way starts at the middle of the screen: on 1280 x 720,
        // `mouse by 10 0` ends at 650 360.
        input.PlaceMouse(input.MousePosition().value_or(Vec2(Screen::Size()) / 2.0f) + way);
    })};
}

Steps Touch(Words& words) {
    const auto finger = static_cast<int>(words.Number("the finger", 0, 9));
    if (words.Take("up")) return {Act([=] { Input::Current().Lift(finger); })};
    return {TouchAt(Place::Read(words), finger)};
}

// Presses the cross towards an element until that has the focus.
class WayByPad {
public:
    explicit WayByPad(std::string element) : element_(std::move(element)) {}

    // Tries alternate: one presses a direction, the next releases it. As they answer Blocked until
    // the focus has arrived, Patience limits the whole way and not a single press.
    Outcome operator()(const Attempt&) {
        Input& input = Input::Current();
        if (held_) {
            input.Release(*std::exchange(held_, std::nullopt));
            return {Outcome::Blocked, fmt::format("the pad does not get to \"{}\"", element_)};
        }
        const SceneObject* element = ui::FindElement(element_);
        if (!element) return {Outcome::Blocked, fmt::format("there is no \"{}\"", element_)};
        const ui::Control* focused = ui::Control::Focused();
        const SceneObject* at = focused ? &focused->Owner() : nullptr;
        // A focus inside the element, or on something that contains it, is near enough.
        if (at && (at == element || at->IsBelow(*element) || element->IsBelow(*at))) return Outcome::Done;

        const Vec2 from = at ? ui::ScreenArea(*at).Center() : Vec2(0), way = ui::ScreenArea(*element).Center() - from;
        // The last press did not move the focus, so the other axis gets its turn. Without a focus,
        // both pointers are null at first; that counts as stuck too, and the first press goes
        // across.
        const bool isStuck = std::exchange(last_, at) == at;
        // Otherwise the longer way comes first: 300 across and -80 up or down presses Right.
        goesAcross_ = isStuck ? !goesAcross_ : std::abs(way.x) > std::abs(way.y);
        // Must come after the choice of axis, since it overrides it.
        if (focused && focused->UsesArrow(Key::Left)) goesAcross_ = false;  // on the way it changes no value
        if (goesAcross_) held_ = way.x < 0 ? PadButton::Left : PadButton::Right;
        else held_ = way.y < 0 ? PadButton::Down : PadButton::Up;
        input.Press(*held_);
        return {Outcome::Blocked, ""};
    }

private:
    std::string element_;
    std::optional<PadButton> held_;
    // Only compared and never followed, so the object may be gone by the next try.
    const SceneObject* last_ = nullptr;
    bool goesAcross_ = false;
};

Steps Pad(Words& words) {
    if (words.Take("to")) return {WayByPad(words.Text("the element"))};
    // Done and not Acted: the button or stick follows without a frame between.
    const Steps connect = {[](const Attempt&) {
        Input::Current().ConnectPad(true);
        return Outcome::Done;
    }};
    const auto button = Named<PadButton>(ChoicesOf(PadButton()), words.Word("a button"));
    // A stick's name with two numbers tilts it. With one or none it is pressed like a button, so
    // `pad LeftStick 0.5` holds it down for half a second.
    if (words.Left() < 2 || (button != PadButton::LeftStick && button != PadButton::RightStick))
        return connect + HoldFor({button}, words.Left() ? ReadSeconds(words) : 0);
    const PadStick stick = button == PadButton::LeftStick ? PadStick::Left : PadStick::Right;
    // The tilt is not taken back by this line; `pad LeftStick 0 0` does that.
    return connect + Steps{Act([=, tilt = ReadVector(words, 1)] { Input::Current().Tilt(stick, tilt); })};
}

Steps Wait(Words& words) {
    return {[seconds = ReadSeconds(words)](const Attempt& attempt) {
        // Busy keeps Patience out of it, and Done lets the next line begin in the same call.
        return IsOver(attempt, seconds) ? Outcome::Done : Outcome::Busy;
    }};
}

// Answers Blocked while the screen is not as wanted, so both `see` and `gone` wait up to Patience.
Steps Expect(const std::string& text, bool isThere) {
    return {[=](const Attempt&) -> Outcome {
        if (ui::IsOnScreen(text) == isThere) return Outcome::Done;
        return {Outcome::Blocked, fmt::format("\"{}\" is {}", text, isThere ? "not there" : "still there")};
    }};
}

Steps See(Words& words) { return Expect(words.Text("the text"), /*isThere=*/true); }
Steps Gone(Words& words) { return Expect(words.Text("the text"), /*isThere=*/false); }

Steps Size(Words& words) {
    // Taken before the height, as the order of the two arguments below would not be fixed.
    const float width = words.Number("the width", 16, 8192);
    return {Act([size = Int2(width, words.Number("the height", 16, 8192))] { Screen::SetSize(size); })};
}

Steps Photograph(Words& words) {
    return {[file = words.Word("the file")](const Attempt& attempt) -> Outcome {
        constexpr float LongestFade = 1;  // seconds; some screens never come to rest
        if (ui::IsFading() && !IsOver(attempt, LongestFade)) return Outcome::Busy;
        // Comes before the look at the layout, so the picture is there even when the layout has
        // faults.
        if (attempt.SavePicture && !attempt.SavePicture(file)) return {Outcome::Failed, "there is no picture"};
        const std::vector<std::string> faults = ui::LayoutFaults();
        if (faults.empty()) return Outcome::Acted;  // in real time, the next line must not count how long this one drew
        return {Outcome::Failed, fmt::format("the layout has faults:\n  {}", fmt::join(faults, "\n  "))};
    }};
}

struct Verb {
    std::string_view Name;
    Steps (*Read)(Words&);
};
// Take compares whole words, so the order matters only for the list in the error message.
constexpr Verb Verbs[] = {{"click", Click}, {"drag", Drag},   {"type", Type},    {"press", Press},       {"hold", Hold},
                          {"keys", Keys},   {"mouse", Mouse}, {"finger", Touch}, {"pad", Pad},           {"wait", Wait},
                          {"see", See},     {"gone", Gone},   {"size", Size},    {"picture", Photograph}};

}  // namespace

Steps StepsOf(std::string_view line) {
    Words words(line);
    // A blank line or a comment has no words.
    if (!words.Left()) return {};
    std::vector<std::string_view> names;
    for (const Verb& verb : Verbs) {
        names.push_back(verb.Name);
        if (!words.Take(verb.Name)) continue;
        Steps steps = verb.Read(words);
        // A verb takes only the words it knows; without this, the rest of the line would be
        // ignored in silence.
        words.ExpectEnd();
        return steps;
    }
    throw Mistake(fmt::format("a line begins with one of {}", fmt::join(names, ", ")));
}

}  // namespace engine::script
