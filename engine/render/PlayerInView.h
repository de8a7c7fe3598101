#pragma once

#include "engine/base/Maths.h"

namespace engine {

// Whom a camera shows, and how it cuts open the walls and roofs that hide him. The shaders use the same numbers.
struct PlayerInView {
    static constexpr float WidestOpening = 6;
    static constexpr Vec3 Car{2.4f, 1.3f, 4.8f};  // the size of one

    Vec3 Feet{0, 0, 0};
    float Opening = 0;            // metres around his chest for which walls are cut open
    Vec3 Size{0.4f, 1.7f, 0.4f};  // of him or his car, as the eye sees it: from left to right, its height and its depth

    static constexpr float ChestHeight = 1.2f;      // metres above his feet, where the line from the eye ends
    static constexpr float Outline = 0.12f;         // metres of a wall that stay on the ground, and hide no feet
    static constexpr float SoftFrom = 0.6f;         // of the opening: there its border begins to fade
    static constexpr float Headroom = 2.3f;         // metres above his feet: roofs are higher
    static constexpr Vec2 RoofOpening{0.9f, 1.4f};  // metres around his chest, where the border begins and ends

    Vec3 Chest() const { return Feet + Up * ChestHeight; }
    // How much of a wall the hole leaves out there. It is a cone with its tip at the eye.
    float ShareLeftOut(const Vec3& wall, const Vec3& eye) const;
};

}  // namespace engine
