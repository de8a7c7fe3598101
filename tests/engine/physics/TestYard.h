/*
 * Gives physics tests a stage, short ways to put colliders and bodies on it, two meshes and a
 * matcher for vectors that are only nearly equal. A test places its things first and then lets
 * time pass with Steps or Run. GoogleTest makes a new fixture for each test, so none finds what
 * another has put on the stage.
 */
#pragma once

#include "engine/physics/Colliders.h"
#include "engine/physics/Contact.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Stage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ostream>

namespace glm {
// Has to be in the vector's own namespace, where GoogleTest finds it through the argument.
inline void PrintTo(const vec3& v, std::ostream* out) { *out << "(" << v.x << ", " << v.y << ", " << v.z << ")"; }
}  // namespace glm

namespace engine {

MATCHER_P2(IsNear, point, within, "is within " + testing::PrintToString(within) + " of " + testing::PrintToString(point)) {
    return Distance(arg, point) <= within;
}

// A square of ground from `cells` x `cells` x 2 triangles.
inline CollisionMesh FloorMesh(float size, uint32_t cells) {
    CollisionMesh mesh;
    for (uint32_t z = 0; z <= cells; ++z) {
        for (uint32_t x = 0; x <= cells; ++x) {
            // A row has cells + 1 vertices, so with 5 cells the vertex beyond number 7 is number
            // 13.
            const auto at = static_cast<uint32_t>(mesh.Vertices.size()), above = at + cells + 1;
            mesh.Vertices.push_back((Vec3(x, 0, z) / static_cast<float>(cells) - Vec3(0.5f, 0, 0.5f)) * size);
            // The last row and column only close the cells before them and start none.
            if (x < cells && z < cells)
                mesh.Triangles.insert(mesh.Triangles.end(), {at, above, at + 1, at + 1, above, above + 1});
        }
    }
    return mesh;
}

inline CollisionMesh CubeMesh(float size) {
    CollisionMesh mesh{.Triangles = {0, 1, 2, 1, 3, 2, 4, 6, 5, 5, 6, 7, 0, 4, 1, 1, 4, 5,
                                     2, 3, 6, 3, 7, 6, 0, 2, 4, 2, 6, 4, 1, 5, 3, 3, 5, 7}};
    // The bits of i choose the corner: 5 is (1, 0, 1), which becomes (0.5, -0.5, 0.5) times the
    // size.
    for (int i = 0; i < 8; ++i) mesh.Vertices.push_back((Vec3(i & 1, i >> 1 & 1, i >> 2) - 0.5f) * size);
    return mesh;
}

// A stage to drop things on.
class TestYard : public testing::Test {
protected:
    static constexpr float StepSeconds = 0.02f;
    Stage stage;

    template <typename T>
    T& Put(const Vec3& position, std::string name = "thing") {
        SceneObject& object = stage.Create(std::move(name));
        object.SetPosition(position);
        return object.Add<T>();
    }
    BoxCollider& Block(const Vec3& position, const Vec3& size, std::string name = "block") {
        auto& box = Put<BoxCollider>(position, std::move(name));
        box.SetSize(size);
        return box;
    }
    // Half of its thickness lies below the origin, so the top is at y = 0.
    Collider& Ground() { return Block({0, -0.5f, 0}, {400, 1, 400}, "ground"); }
    RigidBody& Crate(const Vec3& position, const Vec3& size = Vec3(1)) {
        return Block(position, size, "crate").Owner().Add<RigidBody>();
    }
    RigidBody& Ball(const Vec3& position, float radius) {
        auto& sphere = Put<SphereCollider>(position, "ball");
        sphere.SetRadius(radius);
        return sphere.Owner().Add<RigidBody>();
    }

    void Steps(int count) {
        for (int i = 0; i < count; ++i) stage.Frame(StepSeconds);
    }
    // Rounds, because 0.02 is not exact as a float and a quotient just below a whole number would
    // lose a step.
    void Run(float seconds) { Steps(static_cast<int>(std::lround(seconds / StepSeconds))); }
};

}  // namespace engine
