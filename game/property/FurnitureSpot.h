#pragma once

#include "game/property/PlaceableSO.h"

namespace engine {
struct Hit;
}

namespace game {

class PropertyArea;

// Where furniture comes to stand when its owner aims at a place: with all of it on a floor or the lawn of his ground. Whoever
// aims at a wall gets it before the wall.
struct FurnitureSpot {
    Vec3 Position{0, 0, 0};  // of its middle
    bool IsFree = false;     // otherwise it is only where it was wanted

    static FurnitureSpot For(const PlaceableSO& kind, const Quat& rotation, const Hit& aim, const PropertyArea& ground);
    // Or a floor, but no furniture, nor what is to be replaced.
    static bool IsWallBetween(const Vec3& from, const Vec3& to, const SceneObject& inWorld,
                              const SceneObject* replaced = nullptr);
};

// Along the ground, in x and z.
struct Rectangle {
    Vec2 Low{0, 0}, High{0, 0};
};

// The places outside of all that is taken, the nearest to `from` first. They lie there or at edges, and the first one that is
// good for everything else is the nearest of all.
std::vector<Vec2> PlacesBeside(Vec2 from, std::span<const Rectangle> taken, std::span<const Rectangle> edges, float reach);

}  // namespace game
