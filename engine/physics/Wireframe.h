#pragma once

#include "engine/physics/Solid.h"

#include <cstdint>
#include <vector>

namespace engine {

class PhysicsWorld;

// What physics holds near a place, as lines to be drawn over the picture.
class Wireframe {
public:
    enum class Kind : uint8_t { Standing, Trigger, Awake, Asleep, Contact, Joint };
    struct Line {
        Vec3 From, To;
        Kind What;
    };

    // Whatever moves is shown within `reach`. Houses would hide it: what stands is shown within half of that.
    Wireframe(const Vec3& center, float reach) : Center(center), Reach(reach) {}
    void AddSceneObjects();  // of all worlds of the current stage
    void AddEntities(const PhysicsWorld& world);

    const Vec3 Center;
    const float Reach;
    std::vector<Line> Lines;
    int Colliders = 0, Awake = 0, Contacts = 0, Joints = 0;
};

}  // namespace engine
