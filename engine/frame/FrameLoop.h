#pragma once

#include "engine/scene/Stage.h"

#include <unordered_map>

namespace engine {

// One frame of everything: scene objects and the entities of the default world, each where the other relies on it.
// While it lives, scenes that are loaded on a playing stage are baked into the default world, and leave it with the scene.
// Rooms that have work in every frame join a point of it: see engine/base/FramePoints.h.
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

// What lies below its object is only there to become entities: once the scene is baked, it leaves the stage. Objects
// elsewhere are baked, too, and stay.
class SubScene : public Component {};

}  // namespace engine
