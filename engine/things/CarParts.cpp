/*
 * Builds the parts that cars and the aeroplane have in common, by adding shapes to the caller's
 * MeshBuilder. A hull is stretched over cross-sections from back to front; cabin, wheels, lights
 * and plates are then set on it by measures that the caller matches to the hull. The hull and
 * single panels take the colour that is set, while the other parts choose their own and leave the
 * last one behind, so a caller sets its colour again before it goes on. Corners are listed so that
 * faces look outwards.
 */
#include "engine/things/CarParts.h"

namespace engine::car_parts {

// Needs one rib at least, and two for a body with any length. They have to go from the back to the
// front: in the other order the faces would look inwards.
void AddHull(MeshBuilder& build, std::initializer_list<Rib> ribs) {
    constexpr int Corners = 6;
    const auto outline = [](const Rib& rib, std::array<Vec3, Corners>& points) {  // clockwise for who looks along z
        // The bevel along the bottom is a third of the height at most, so that it fits a low rib:
        // 0.1 for the bus, whose hull is 0.3 high.
        const float half = rib.Width / 2, edge = std::min(0.12f, (rib.High - rib.Low) / 3);
        // Without a HighWidth the top is drawn in by 0.8 of the bevel: a rib 1.8 wide with a bevel
        // of 0.12 is 0.804 to either side at the top.
        const float top = rib.HighWidth > 0 ? rib.HighWidth / 2 : half - edge * 0.8f;
        points = {Vec3(-half * 0.92f, rib.Low, rib.Z),
                  {-half, rib.Low + edge, rib.Z},
                  {-top, rib.High, rib.Z},
                  {top, rib.High, rib.Z},
                  {half, rib.Low + edge, rib.Z},
                  {half * 0.92f, rib.Low, rib.Z}};
    };
    std::array<Vec3, Corners> last, next;
    // Closes an end with a fan of four triangles from corner 0. The front lid takes them in the
    // opposite order, as it faces the other way.
    const auto end = [&](const std::array<Vec3, Corners>& rib, bool isFront) {
        for (int i = 1; i + 1 < Corners; ++i) {
            if (isFront) build.Triangle(rib[0], rib[i + 1], rib[i]);
            else build.Triangle(rib[0], rib[i], rib[i + 1]);
        }
    };
    for (const Rib* rib = ribs.begin(); rib != ribs.end(); ++rib) {  // from the back to the front
        outline(*rib, next);
        if (rib == ribs.begin()) end(next, false);
        else {
            for (int i = 0; i < Corners; ++i) {
                const int other = (i + 1) % Corners;
                build.Quad(next[i], next[other], last[other], last[i]);
            }
        }
        last = next;
    }
    end(last, true);
}

void AddCabin(MeshBuilder& build, const Cabin& cabin, std::initializer_list<float> posts) {
    const auto at = [&](float side, float z, float height) {
        // `height` is 0 for the foot or 1 for the roof. The width jumps between the two and isn't
        // blended, so heights between them would not lie on the window.
        const float width = height > 0.5f ? cabin.RoofWidth : cabin.Width;
        return Vec3(side * width / 2, Lerp(cabin.Low, cabin.High, height), z);
    };
    build.SetColor(Window, Surface::Pane);
    build.Quad(at(1, cabin.Front, 0), at(1, cabin.RoofFront, 1), at(-1, cabin.RoofFront, 1), at(-1, cabin.Front, 0));
    build.Quad(at(-1, cabin.Back, 0), at(-1, cabin.RoofBack, 1), at(1, cabin.RoofBack, 1), at(1, cabin.Back, 0));
    if (cabin.HasSideWindows) {
        build.Quad(at(-1, cabin.Front, 0), at(-1, cabin.RoofFront, 1), at(-1, cabin.RoofBack, 1), at(-1, cabin.Back, 0));
        build.Quad(at(1, cabin.Back, 0), at(1, cabin.RoofBack, 1), at(1, cabin.RoofFront, 1), at(1, cabin.Front, 0));
    }

    build.SetColor(Paint, Surface::Paint);
    // The roof goes from 0.025 below High to 0.05 above it, overlaps the windows at its lower edge
    // and narrows upwards.
    constexpr float Thick = 0.05f;
    const float middle = (cabin.RoofFront + cabin.RoofBack) / 2, length = cabin.RoofFront - cabin.RoofBack;
    build.Block({0, cabin.High - Thick / 2, middle}, {cabin.RoofWidth + 0.04f, length + 0.1f}, {0, cabin.High + Thick, middle},
                {cabin.RoofWidth - 0.16f, length - 0.14f});
    for (const float side : {-1.0f, 1.0f}) {
        build.Cylinder(at(side, cabin.Front, 0), at(side, cabin.RoofFront, 1), 0.045f, 4);
        build.Cylinder(at(side, cabin.Back, 0), at(side, cabin.RoofBack, 1), 0.07f, 4);
        // A post keeps its z from foot to roof, so it should lie between RoofBack and RoofFront;
        // further out it would leave the window.
        for (const float post : posts) build.Cylinder(at(side, post, 0), at(side, post, 1), 0.045f, 4);
    }
}

void AddWheels(MeshBuilder& build, float radius, float width, std::initializer_list<float> axles) {
    constexpr float Width = 0.24f;
    for (const float axle : axles) {
        // The last axle in the list is the front one, and its wheels are steered.
        const bool isFront = axle == *(axles.end() - 1);
        for (const float side : {-1.0f, 1.0f}) {
            // The outer face is 0.01 beyond half of `width`: for 1.82, the middle is at 0.8 and
            // the face at 0.92.
            const Vec3 middle(side * (width + 0.02f - Width) / 2, radius, axle), out(side * Width / 2, 0, 0);
            const Surface surface = isFront ? Surface::SteeredWheel : Surface::Wheel;
            // The wheel's middle goes with what is built from here on, until it is set to zero
            // after the last wheel.
            build.SetDetail(middle);
            build.SetColor(Tyre, surface);
            build.Cylinder(middle - out, middle + out, radius, 12);
            build.SetColor(Rim, surface);
            for (int spoke = 0; spoke < 5; ++spoke) {
                const float angle = 2 * Pi * static_cast<float>(spoke) / 5;
                const Vec3 way(0, std::cos(angle), std::sin(angle)), across = Vec3(0, -way.z, way.y) * (radius * 0.16f);
                // The spokes are flat and lie 0.005 outside the tyre's face, or they would be
                // hidden in it.
                const Vec3 hub = middle + out * 1.04f, end = hub + way * (radius * 0.66f);
                if (side > 0) build.Quad(hub - across, end - across, end + across, hub + across);
                else build.Quad(hub + across, end + across, end - across, hub - across);
            }
        }
    }
    build.SetDetail(Zero);
}

// `height` is that of the headlights; tail lights are 0.1 higher and both plates lower. `back` and
// `front` are near the ends of the hull: the saloon's front of 2.26 puts the plate at 2.29, just
// ahead of the hull's 2.28.
void AddEnds(MeshBuilder& build, float back, float front, float width, float height) {
    for (const float side : {-1.0f, 1.0f}) {
        build.SetColor(HeadLight, Surface::Glass);
        build.Box({side * (width / 2 - 0.26f), height, front - 0.02f}, {0.34f, 0.14f, 0.1f});
        build.SetColor(TailLight, Surface::TailLight);
        build.Box({side * (width / 2 - 0.22f), height + 0.1f, back + 0.02f}, {0.3f, 0.16f, 0.08f});
    }
    build.SetColor(Plate);
    AddPanel(build, {0, height - 0.2f, front + 0.03f}, {0.46f, 0.1f});
    AddPanel(build, {0, height - 0.14f, back - 0.03f}, {0.46f, 0.1f});
}

void AddPanel(MeshBuilder& build, const Vec3& middle, Vec2 size) {
    // The sign of z decides which way it faces: forwards in the front half and at zero, backwards
    // behind.
    const Vec3 aside(std::copysign(size.x / 2, middle.z), 0, 0), up(0, size.y / 2, 0);
    build.Panel(middle + aside - up, middle + aside + up, middle - aside + up, middle - aside - up);
}

}  // namespace engine::car_parts
