/*
 * Turns a place named in a script line into steps that move the mouse or a finger there. The place
 * is read once, but Locate works out its point anew at each try, so a step follows an element that
 * moves or appears late. While there is no point, AtPlace answers Blocked with the reason, which
 * the script reports when its patience ends.
 */
#include "engine/script/lines/Pointing.h"

#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/script/lines/Words.h"
#include "engine/ui/OnScreen.h"

#include <fmt/core.h>

#include <variant>

namespace engine::script {

namespace {

// The point, or why there is none yet.
std::variant<Vec2, std::string> Locate(const Place& place, bool toPress) {
    // On a screen of 1280 x 720, `50% 50%` has Pixels 0 0 and Share 0.5 0.5, which gives 640 360.
    if (!place.Element) return place.Pixels + place.Share * Vec2(Screen::Size());
    const SceneObject* element = ui::FindElement(*place.Element);
    if (!element) return fmt::format("there is no \"{}\"", *place.Element);
    // Scrolling comes before measuring, as it can change where the element lies.
    ui::ScrollIntoView(*element);
    const ui::Area area = ui::ScreenArea(*element);
    const std::string hindrance = toPress ? ui::WhyNotClickable(*element) : area.IsEmpty() ? "is not on the screen" : "";
    if (hindrance.empty()) return area.Center();
    return fmt::format("\"{}\" {}", *place.Element, hindrance);
}

// Hands the point to `act` as soon as there is one.
Outcome AtPlace(const Place& place, bool toPress, const std::function<Outcome(Vec2)>& act) {
    const auto located = Locate(place, toPress);
    if (const Vec2* point = std::get_if<Vec2>(&located)) return act(*point);
    return {Outcome::Blocked, std::get<std::string>(located)};
}

// Empty for a finger that is not down, which is how TouchAt tells a first touch from a drag.
std::optional<Vec2> PositionOf(std::optional<int> finger) {
    if (!finger) return Input::Current().MousePosition();
    for (const Finger& one : Input::Current().Fingers()) {
        if (one.Id == *finger) return one.Position;
    }
    return std::nullopt;
}

void Move(std::optional<int> finger, Vec2 to) {
    Input& input = Input::Current();
    if (finger) return input.Touch(*finger, to);
    // The motion is the difference from the old position, so it must be sent before PlaceMouse.
    // With no old position it is zero.
    input.MoveMouse(to - input.MousePosition().value_or(to));
    input.PlaceMouse(to);
}

}  // namespace

Place Place::Read(Words& words) {
    if (words.IsText()) return {.Element = words.Text("the element")};
    Place place;
    for (const int axis : {0, 1}) {
        const std::string_view what = axis == 0 ? "an element in double quotes, or x," : "y";
        if (words.TakePercent()) place.Share[axis] = words.Number(what, 0, 100) / 100;
        else place.Pixels[axis] = words.Number(what, 0, 8192);
    }
    return place;
}

Step PointAt(Place place, bool toPress) {
    return [=](const Attempt&) -> Outcome {
        // Only a named element waits for the cursor to be free; a bare point does not.
        if (place.Element && Input::Current().CursorLocked) return {Outcome::Blocked, "the cursor is locked"};
        return AtPlace(place, toPress, [](Vec2 point) {
            Move(std::nullopt, point);
            return Outcome::Acted;
        });
    };
}

Step GlideTo(Place place, std::optional<int> finger) {
    return [=, framesLeft = 6](const Attempt&) mutable {
        return AtPlace(place, /*toPress=*/false, [&](Vec2 goal) {
            const Vec2 from = PositionOf(finger).value_or(goal);
            // Covers 1/6 of the remaining way, then 1/5, and so on to all of it. From 600 pixels
            // away that leaves 500, 400, 300, 200, 100 and 0. A blocked try does not get here and
            // uses up no frame.
            Move(finger, goal + (from - goal) * (1 - 1 / static_cast<float>(framesLeft)));
            return --framesLeft > 0 ? Outcome::Busy : Outcome::Acted;
        });
    };
}

Step TouchAt(Place place, int finger) {
    return [=, glide = GlideTo(place, finger)](const Attempt& attempt) {
        // The count of frames lives inside `glide`, a std::function, and so survives from one try
        // to the next.
        if (PositionOf(finger)) return glide(attempt);
        return AtPlace(place, /*toPress=*/true, [&](Vec2 point) {
            Move(finger, point);
            return Outcome::Acted;
        });
    };
}

}  // namespace engine::script
