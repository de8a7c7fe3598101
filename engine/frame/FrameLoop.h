#pragma once

#include "engine/baking/SubScene.h"
#include "engine/scene/Stage.h"

#include <unordered_map>

namespace engine {

// Runs one frame: the hooks of scene objects and the phases of the default world, interleaved. While it lives, a scene that is
// loaded on a playing stage is baked into the default world, and its entities leave with it. A room with work in every frame
// joins a point of it: see engine/base/FramePoints.h.
class FrameLoop {
public:
    explicit FrameLoop(Stage& stage);
    ~FrameLoop();
    FrameLoop(const FrameLoop&) = delete;

    void Frame(float realSeconds = 1 / 60.0f);

private:
    void BakeInto(Scene& scene);

    Stage& stage_;
    int built_, unloading_;
    struct Loaded {
        uint32_t World;  // its number
        int Scene;
    };
    std::unordered_map<const Scene*, Loaded> loaded_;
};

}  // namespace engine
