#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/scene/SceneText.h"

#include <optional>
#include <string>
#include <vector>

namespace city {

// The scene before each change, as its file would have had it.
class EditHistory {
public:
    struct MovedObject {
        std::string Path;
        Vec3 Position{0, 0, 0};
        float Turn = 0;  // degrees, by this change
    };

    void Remember(SceneText scene);         // a change begins
    void RememberMove(MovedObject before);  // ... which only moves or turns this object
    // The scene as it was when the object lay so, or nearly, if nothing else has changed since.
    std::optional<SceneText> FindWith(const MovedObject& object) const;
    // What the scene goes back to, or forward again. None when there is nothing. `now` is what it is.
    std::optional<SceneText> Undo(const SceneText& now) { return Step(before_, after_, now); }
    std::optional<SceneText> Redo(const SceneText& now) { return Step(after_, before_, now); }
    void Arrive(SceneText scene) { reached_ = std::move(scene); }  // as it is after such a step

    std::optional<SceneText> GiveUp();  // the last change, for good

private:
    struct Version {
        SceneText Scene;
        size_t Bytes;                      // that it does not share with the one before it
        std::optional<MovedObject> Moved;  // by the change beside this version, which did nothing else
    };
    using Versions = std::vector<Version>;
    static void Add(Versions& versions, SceneText scene, std::optional<MovedObject> moved = {});
    static Version TakeLast(Versions& versions);
    std::optional<SceneText> Step(Versions& from, Versions& to, const SceneText& now);
    void ForgetUndone(const SceneText& now);

    Versions before_, after_;
    SceneText reached_;
};

}  // namespace city
