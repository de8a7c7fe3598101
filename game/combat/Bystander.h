#pragma once

#include "game/Game.h"

#include <cstdint>

namespace engine {
class SceneObject;
}

namespace game {

// Somebody who lives on this peer alone, such as a passer-by. Whatever hits him here harms him here, and nobody is told.
class Bystander {
public:
    virtual ~Bystander() = default;
    virtual bool IsAlive() const = 0;
    virtual void Suffer(int32_t damage) = 0;

    // All of them who are near something that explodes. Those who are further away take fright.
    static void HarmAround(const SceneObject& explosive, float radius, int32_t damage);
};

}  // namespace game
