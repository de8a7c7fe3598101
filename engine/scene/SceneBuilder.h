#pragma once

#include "engine/scene/Component.h"

namespace engine {

// A component that builds part of its scene while that loads: after the file's objects and references exist, and before
// baking, installers and hooks. Builders on active objects run once, in the order of their types' hooks, also on an editing
// stage.
//
// While they run the stage behaves as an editing one, and their scene is the active one. So what they create lies in that
// scene, stays silent, and wakes together with the objects of the file. Settings assets that they create go with the scene.
class SceneBuilder : public Component {
public:
    virtual void BuildScene() = 0;  // an exception is logged, and the load goes on
};

}  // namespace engine
