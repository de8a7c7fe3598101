// A soft dark spot below each vehicle ties it to the ground, also in the shade, or where a picture has no shadows.
#include "engine/render/lists/MeshListParts.h"
#include "engine/render/meshes/Libraries.h"

namespace engine {

namespace {

constexpr float Border = 0.22f;  // of half of the spot, on which it fades

// From -1 to 1 along x and z. An octagon fades into the ground around a rectangle.
Mesh Spot() {
    constexpr float In = 1 - 2 * Border;
    Mesh mesh{.Decal = 1};
    const auto add = [&](float x, float z, uint8_t opacity) {
        mesh.Vertices.push_back({{x, 0, z}, PackNormal(Up), Surface::Plain, {0, 0, 0, opacity}, Zero});
    };
    for (const Vec2 corner : {Vec2(1, 1), Vec2(1, -1), Vec2(-1, -1), Vec2(-1, 1)}) {  // clockwise from above
        const bool isAlongZ = corner.x * corner.y > 0;                                // does the side before it run along z
        add(corner.x * In, corner.y * In, 255);
        add(isAlongZ ? corner.x * In : corner.x, isAlongZ ? corner.y : corner.y * In, 0);
        add(isAlongZ ? corner.x : corner.x * In, isAlongZ ? corner.y * In : corner.y, 0);
    }
    for (uint32_t here = 0; here < 12; here += 3) {
        const uint32_t next = (here + 3) % 12;
        for (const uint32_t corner : {here, here + 1, here + 2, here, here + 2, next + 1, here, next + 1, next})
            mesh.Triangles.push_back(corner);
    }
    for (const uint32_t corner : {0, 3, 6, 0, 6, 9}) mesh.Triangles.push_back(corner);
    return mesh;
}
MESH("VehicleSpot", Spot);
MATERIAL("VehicleSpot", {.Blending = Blend::SeeThrough});

}  // namespace

// A car that leans over in a bend has its spot partly in the ground. So that nearer to the eye, where it looks the same, until
// it is this high above the ground.
static Placement BroughtNearer(const Placement& place, const Vec3& eye) {
    constexpr float Above = 0.12f, Most = 0.2f;  // metres; a share of the way
    const float share = 1 - std::min(Above / std::max(eye.y - place.Position.y, Above), Most);
    return {place.X * share, place.Y * share, place.Z * share, Lerp(eye, place.Position, share)};
}

// An aeroplane casts none, since it may be high above the ground, nor does a wheel that has come off, or a car that is thrown
// into the air or lies on its side.
void MeshList::AddVehicleSpots() {
    constexpr float Darkest = 0.5f, Farthest = 90, Fading = 20, Narrowest = 0.5f, Widest = 3.2f;  // metres
    constexpr float Upright = 0.9f;                                                               // also on the steepest street
    for (const auto& part : parts_) {
        for (const auto& [vehicle, thinness, hips] : part->Vehicles) {
            const Vec3 half = vehicle.Mesh->Bounds.Size / 2.0f, middle = vehicle.Mesh->Bounds.Center;
            const Vec3 ground = vehicle.Place.ToWorld(middle - Up * half.y);
            constexpr int Thinnest = DrawnInstance::ThinnessSteps * DrawnInstance::FirstThinnessBit;
            const float thin = static_cast<float>(thinness) / Thinnest;
            const float strength = std::min((Farthest - Distance(ground, Eyes().Position)) / Fading, 1.0f) * (1 - thin);
            if (strength <= 0 || half.x * 2 < Narrowest || half.x * 2 > Widest) continue;
            if (vehicle.Place.Y.y < Upright * Length(vehicle.Place.Y)) continue;
            Placement place = vehicle.Place;
            place.Position = ground;
            place.X *= half.x / (1 - Border);
            place.Z *= half.z / (1 - Border / 2);
            InstanceDraft draft(*this, MeshNamed("VehicleSpot"), MaterialNamed("VehicleSpot"));
            draft.Paint({1, 1, 1, Darkest * strength});
            draft.AddAt(BroughtNearer(place, Eyes().Position));
        }
    }
}

}  // namespace engine
