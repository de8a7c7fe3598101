#pragma once

#include "engine/base/Maths.h"

#include <vector>

namespace engine {
class SceneCamera;
}

namespace engine::ui {

// Red arcs round the middle of the picture, on the sides from which the player was shot: whoever did it may be out of sight.
class HitMarks {
public:
    void Add(const Vec3& way);                            // to where the shot came from
    void Show(const SceneCamera& camera, float seconds);  // in each frame. They turn with the view, and fade
    bool IsEmpty() const { return marks_.empty(); }

private:
    struct Mark {
        Vec3 Way;
        float Left = 0;  // s
    };
    std::vector<Mark> marks_;
};

}  // namespace engine::ui
