/*
 * Finds where an object or a pointer meets the world. Surfaces and ground are found with physics
 * rays, while drawn meshes are tested triangle by triangle and so need no collider. No state is
 * kept between calls.
 */
#include "city/road/SnapUtils.h"

#include "engine/physics/Queries.h"
#include "engine/render/Camera.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

namespace city {

uint32_t SnapUtils::OnlySurfaces(uint32_t layers) { return layers & ~Layers::MaskOf({"TrafficNode", "PedestrianNode"}); }

void SnapUtils::SnapToSurface(SceneObject& object, uint32_t snapLayerMask, float surfaceOffset, bool includeRotation,
                              const SceneObject* customSnapObject) {
    const Vec3 above = object.Position() + Up * 100.0f;
    // The ray starts 100 above the object, so what hangs over it counts too: at height 0 under a
    // roof at 5, it lands on the roof. The first hit that passes both tests ends the search; with
    // none the object stays put.
    for (const Hit& hit : CastRayAll(above, -Up, Endless, {.Layers = OnlySurfaces(snapLayerMask), .Triggers = false})) {
        if (customSnapObject && hit.Object != customSnapObject) continue;
        if (hit.Object == &object || hit.Object->IsBelow(object)) continue;
        const Vec3 target = hit.Point + Up * surfaceOffset;
        if (includeRotation && target != object.Position()) {
            // The object's right crossed with the surface normal points forward along the slope:
            // (1, 0, 0) and (0, 1, 0) give (0, 0, 1) on level ground.
            object.SetRotation(LookRotation(Cross(object.Right(), hit.Normal)));
        }
        object.SetPosition(target);
        return;
    }
}

std::optional<Vec3> SnapUtils::GroundAt(const PointerRay& pointer, float heightOfPlane) {
    const auto hit =
        CastRay(pointer.Origin, pointer.Direction, Endless, {.Layers = Layers::MaskOf({"Ground"}), .Triggers = false});
    if (!hit) return pointer.AtHeight(heightOfPlane);
    constexpr float Tenths = 10;  // what lies beside a hill is level again
    // Only the height is rounded: 2.04 becomes 20.4, then 20, then 2.0.
    return Vec3(hit->Point.x, Round(hit->Point.y * Tenths) / Tenths, hit->Point.z);
}

// Möller and Trumbore's test. The result is in lengths of the direction, and endless for a miss.
static float DistanceToTriangle(const PointerRay& ray, const Vec3& a, const Vec3& b, const Vec3& c) {
    const Vec3 p = Cross(ray.Direction, c - a), q = Cross(ray.Origin - a, b - a);
    // x and y are the weights of b and c, z is the distance. For a ray parallel to the triangle
    // the divisor is 0, and the infinite or undefined results fail the comparisons below, which
    // makes it a miss.
    const Vec3 found = Vec3(Dot(ray.Origin - a, p), Dot(ray.Direction, q), Dot(c - a, q)) / Dot(b - a, p);
    return found.x >= 0 && found.y >= 0 && found.x + found.y <= 1 && found.z >= 0 ? found.z : Endless;
}

std::optional<SnapUtils::MeshHit> SnapUtils::CastAtMeshes(const Stage& stage, const PointerRay& pointer, uint32_t layers) {
    std::optional<MeshHit> nearest;
    float least = Endless;
    for (const MeshRenderer* renderer : stage.FindAll<MeshRenderer>()) {
        SceneObject& object = renderer->Owner();
        const Meshes::Entry* mesh = Meshes::LooksOf(renderer->SharedMesh()).Near;
        if (!mesh || !renderer->Enabled() || !HasLayer(layers, object.Layer())) continue;
        const MeshBounds bounds = renderer->Bounds();
        // Skips meshes whose bounding sphere the pointer's line passes by, before any triangle is
        // looked at. The line has no start here; what lies behind the pointer is dropped by the
        // triangle test.
        if (Length(Cross(bounds.Center - pointer.Origin, Normalized(pointer.Direction))) > bounds.Radius) continue;

        const Vec3 origin = object.ToLocal(pointer.Origin);
        // The direction is not normalised after the change of space. Distances in its lengths
        // therefore mean the same in the world, whatever the object's scale, and can be compared
        // between objects.
        const PointerRay local{origin, object.ToLocal(pointer.Origin + pointer.Direction) - origin};
        const auto corner = [&](size_t index) { return mesh->Shape.Vertices[mesh->Shape.Triangles[index]].Position; };
        for (size_t i = 0; i + 2 < mesh->Shape.Triangles.size(); i += 3) {
            const float distance = DistanceToTriangle(local, corner(i), corner(i + 1), corner(i + 2));
            // A miss is Endless, so this drops it as well, even before anything was hit.
            if (distance >= least) continue;
            least = distance;
            nearest = {&object, pointer.Origin + pointer.Direction * distance};
        }
    }
    return nearest;
}

}  // namespace city
