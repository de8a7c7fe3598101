#pragma once

#include "engine/render/Mesh.h"

#include <initializer_list>

// What the meshes of cars are put together from. Cars stand on y = 0 and look along z; their middle is the origin.
namespace engine::car_parts {

inline constexpr Color Paint = Rgb(0xFFFFFF), Window = Rgb(0x1E2A33), Tyre = Rgb(0x1B1C1E), Rim = Rgb(0xB4B8BC),
                       Trim = Rgb(0x2A2D30), Chassis = Rgb(0x202224), HeadLight = Rgb(0xF4F6F0), TailLight = Rgb(0xB01818),
                       Plate = Rgb(0xE8E8E0);

// The outline of a car's body at one place along it. Metres; widths from one side to the other.
struct Rib {
    float Z, Width, Low, High;
    float HighWidth = 0;  // 0: a little less than the width
};
void AddHull(MeshBuilder& build, std::initializer_list<Rib> ribs);

struct Cabin {
    float Back, RoofBack, RoofFront, Front;  // z: where the windows begin and end
    float Low, High;                         // y
    float Width, RoofWidth;
    bool HasSideWindows = true;  // else they are wound down
};
// Windows all around, with posts and a roof in the car's colour.
void AddCabin(MeshBuilder& build, const Cabin& cabin, std::initializer_list<float> posts);

// Between sides that are `width` apart.
void AddWheels(MeshBuilder& build, float radius, float width, std::initializer_list<float> axles);
// On the front or the back of the car. A box would glitter by its edges, which are thinner than a pixel.
void AddPanel(MeshBuilder& build, const Vec3& middle, Vec2 size);
// Lamps, bumpers and number plates at both ends.
void AddEnds(MeshBuilder& build, float back, float front, float width, float height);

}  // namespace engine::car_parts
