#pragma once

#include "engine/navigation/Navigation.h"
#include "engine/physics/PhysicsShape.h"

#include <climits>
#include <memory>

namespace engine {

namespace navigation {
class TiledMesh;
}

// What a mesh is made from.
struct NavSource {
    // Its upper side is ground of this area, where it is flat enough; the rest of it is in the way.
    struct Shape {
        PhysicsShape Form;
        RigidTransform Place;
        NavArea Area = NavArea::Walkable;
    };
    // Gives another area to the ground within an outline, which holds x and z and need not be convex.
    struct Patch {
        std::vector<Vec2> Outline;
        NavArea Area = NavArea::Walkable;
        float Low = -1, High = 1;  // the heights between which it counts
    };

    std::vector<Shape> Shapes;
    std::vector<Patch> Patches;

    std::optional<SolidBounds> Bounds() const;  // around all shapes but the planes
};

struct NavMeshSettings {
    NavAgentType AgentType = NavAgentType::Humanoid;
    float Radius = 0.4f;  // the mesh keeps this far from walls and holes, give or take half of it
    float Height = 1.8f;
    float StepHeight = 0.4f;
    float MaxSlope = 45;  // degrees
    float TileSize = 32;  // a hole that changes has its tiles built again, so small ones suit many holes
};

// Where one type of agent can go, as convex polygons in square tiles. Queries and agents find it by themselves while it
// exists and is on. It has no tiles until it is told what to cover, and builds them only when it is asked to.
class NavMesh {
public:
    static constexpr int MostTiles = 4096;

    // A scene with a world of its own (ScenePhysics::GiveOwnWorld) has its own navigation too. `worldOf` lies in it.
    explicit NavMesh(NavSource source, const NavMeshSettings& settings = {}, const SceneObject* worldOf = nullptr);
    ~NavMesh();

    // Tiles within the bounds, seen from above, become due from the middle outwards. Those well outside them go. Moving the
    // bounds by less than a tile costs nothing. False, and nothing changes, when they take more than MostTiles.
    [[nodiscard]] bool Cover(const SolidBounds& bounds);
    // Builds the tiles that have been due longest, on all cores. Changed holes make tiles due too.
    void Build(int mostTiles = INT_MAX);
    int DueTiles() const;

    void SetOn(bool isOn);

private:
    std::unique_ptr<navigation::TiledMesh> mesh_;
};

}  // namespace engine
