#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Layers.h"

#include <limits>
#include <optional>
#include <span>
#include <vector>

// Questions about the colliders of scene objects. They answer at once, for things as they are now: also while content
// is being built, and right after objects moved. Main thread only.
namespace engine {

class Collider;
class SceneObject;

struct QueryFilter {
    uint32_t Layers = Layers::All;
    bool Triggers = true;
    const SceneObject* WorldOf = nullptr;  // asks the world that this object is in, instead of the stage's
};

struct Hit {
    engine::Collider* Collider = nullptr;
    SceneObject* Object = nullptr;  // the collider's
    Vec3 Point{0, 0, 0};            // on the collider
    Vec3 Normal{0, 0, 0};           // away from the collider
    float Distance = 0;             // that the ray or shape went until it touched
};

struct QueryBox {
    Vec3 Center{0, 0, 0};
    Vec3 Half{0, 0, 0};  // a negative one counts as 0
    Quat Rotation{1, 0, 0, 0};
};

inline constexpr float Endless = std::numeric_limits<float>::infinity();

// Directions need no particular length; along the zero vector nothing is hit. Several hits come by distance, equally
// far ones in the order in which their colliders were created. The forms that take a buffer fill it with the first ones, and
// give the number of all.

// Rays never hit a collider that contains their origin.
std::optional<Hit> CastRay(const Vec3& origin, const Vec3& direction, float length = Endless, const QueryFilter& filter = {});
std::optional<Hit> CastLine(const Vec3& from, const Vec3& to, const QueryFilter& filter = {});
std::vector<Hit> CastRayAll(const Vec3& origin, const Vec3& direction, float length = Endless, const QueryFilter& filter = {});
int CastRayAll(std::span<Hit> hits, const Vec3& origin, const Vec3& direction, float length = Endless,
               const QueryFilter& filter = {});

// Whatever a moving sphere or capsule touches. What it touches from the start is hit at distance 0, with a normal
// against the direction.
std::vector<Hit> CastSphereAll(const Vec3& origin, float radius, const Vec3& direction, float length = Endless,
                               const QueryFilter& filter = {});
int CastSphereAll(std::span<Hit> hits, const Vec3& origin, float radius, const Vec3& direction, float length = Endless,
                  const QueryFilter& filter = {});
// `end1` and `end2` are the centres of its round ends.
std::vector<Hit> CastCapsuleAll(const Vec3& end1, const Vec3& end2, float radius, const Vec3& direction, float length = Endless,
                                const QueryFilter& filter = {});

// Like a ray, a box leaves out what it touches from the start: the car that casts it, say.
struct BoxCast {
    QueryBox Box;
    Vec3 Direction{0, 0, 0};
    float Length = Endless;
    QueryFilter Filter;
};
std::optional<Hit> CastBox(const BoxCast& cast);
std::vector<std::optional<Hit>> CastBoxes(std::span<const BoxCast> casts);  // on all cores

// In the order in which they were created. Touching is enough.
std::vector<Collider*> OverlapSphere(const Vec3& center, float radius, const QueryFilter& filter = {});
int OverlapSphere(std::span<Collider*> colliders, const Vec3& center, float radius, const QueryFilter& filter = {});
std::vector<Collider*> OverlapBox(const QueryBox& box, const QueryFilter& filter = {});
int OverlapBox(std::span<Collider*> colliders, const QueryBox& box, const QueryFilter& filter = {});
bool SphereTouches(const Vec3& center, float radius, const QueryFilter& filter = {});
bool BoxTouches(const QueryBox& box, const QueryFilter& filter = {});

}  // namespace engine
