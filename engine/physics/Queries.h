#pragma once

#include "engine/base/Maths.h"
#include "engine/physics/Layers.h"

#include <limits>
#include <optional>
#include <vector>

// Questions about the colliders of scene objects. They answer at once, for things as they are now: also while content
// is being built, and right after objects moved. Main thread only.
namespace engine {

class Collider;
class SceneObject;

struct QueryFilter {
    uint32_t Layers = Layers::All;
    bool Triggers = true;
};

struct Hit {
    engine::Collider* Collider = nullptr;
    SceneObject* Object = nullptr;  // the collider's
    Vec3 Point{0, 0, 0};            // on the collider
    Vec3 Normal{0, 0, 0};           // away from the collider
    float Distance = 0;             // that the ray or shape went until it touched
};

inline constexpr float Endless = std::numeric_limits<float>::infinity();

// Directions need no particular length; along the zero vector nothing is hit. Several hits come by distance, equally
// far ones in the order in which their colliders were created.

// Rays never hit a collider that contains their origin.
std::optional<Hit> CastRay(const Vec3& origin, const Vec3& direction, float length = Endless, const QueryFilter& filter = {});
std::vector<Hit> CastRayAll(const Vec3& origin, const Vec3& direction, float length = Endless, const QueryFilter& filter = {});

// Whatever a moving sphere or capsule touches. What it touches from the start is hit at distance 0, with a normal
// against the direction.
std::vector<Hit> CastSphereAll(const Vec3& origin, float radius, const Vec3& direction, float length = Endless,
                               const QueryFilter& filter = {});
// `end1` and `end2` are the centres of its round ends.
std::vector<Hit> CastCapsuleAll(const Vec3& end1, const Vec3& end2, float radius, const Vec3& direction, float length = Endless,
                                const QueryFilter& filter = {});

// In the order in which they were created. Touching is enough.
std::vector<Collider*> OverlapSphere(const Vec3& center, float radius, const QueryFilter& filter = {});

}  // namespace engine
