#pragma once

#include "engine/animation/AnimationClip.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class SkinnedRenderer;

// Gives its object the body of a dog, when it is loaded. What moves it is an Animator beside it, whose controller plays
// DogClips: content/Dogs.
class Dog final : public Component {
public:
    float height = 0.55f;    // metres from the ground to its back
    Color coat{1, 1, 1, 1};  // the fur's own brown and cream are multiplied by this

    void Build();

private:
    friend void DescribeFields(FieldList<Dog>&);
    Ref<SceneObject> body_;
};

enum class DogAct : uint8_t { Stand, Sit, Walk, Trot, Gallop };

// One stride, or a while of standing or sitting. Its measures are those of a dog whose back is 0.55 m high.
class DogClip final : public AnimationClip {
public:
    DogAct act = DogAct::Trot;
    float speed = 2;  // m/s, of a stride

private:
    Motion Make() const override;
};

}  // namespace engine
