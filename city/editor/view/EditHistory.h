#pragma once

#include "city/City.h"
#include "engine/scene/SceneText.h"

#include <optional>
#include <vector>

namespace city {

// The scene before each change, as its file would have had it.
class EditHistory {
public:
    void Remember(SceneText scene);  // a change begins
    // What the scene goes back to, or forward again. None when there is nothing. `now` is what it is.
    std::optional<SceneText> Undo(const SceneText& now) { return Step(before_, after_, now); }
    std::optional<SceneText> Redo(const SceneText& now) { return Step(after_, before_, now); }
    void Arrive(SceneText scene) { reached_ = std::move(scene); }  // as it is after such a step

    std::optional<SceneText> GiveUp();  // the last change, for good

private:
    struct Version {
        SceneText Scene;
        size_t Bytes;  // that it does not share with the one before it
    };
    using Versions = std::vector<Version>;
    static void Add(Versions& versions, SceneText scene);
    static SceneText TakeLast(Versions& versions);
    std::optional<SceneText> Step(Versions& from, Versions& to, const SceneText& now);
    void ForgetUndone(const SceneText& now);

    Versions before_, after_;
    SceneText reached_;
};

}  // namespace city
