#pragma once

#include "engine/navigation/NavMeshAgent.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/navigation/NavObstacle.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Stage.h"

namespace engine {

// A square floor around the origin with its top at height 0, below a surface that is still to be built.
struct TestSquare {
    explicit TestSquare(float size = 30) { Box({0, -0.5f, 0}, {size, 1, size}); }

    engine::Stage Stage;
    NavMeshSurface& Surface = Stage.Create("Square").Add<NavMeshSurface>();

    SceneObject& Box(const Vec3& center, const Vec3& size) {
        SceneObject& object = Stage.Create("Box", &Surface.Owner());
        object.SetPosition(center);
        object.Add<BoxCollider>().SetSize(size);
        return object;
    }

    NavMeshObstacle& Obstacle(const Vec3& position, const NavObstacleSettings& settings) {
        auto& obstacle = Stage.Create("Obstacle").Add<NavMeshObstacle>();
        obstacle.Owner().SetPosition(position);
        static_cast<NavObstacleSettings&>(obstacle) = settings;
        return obstacle;
    }

    NavMeshAgent& Agent(const Vec3& position) {
        SceneObject& object = Stage.Create("Agent");
        object.SetPosition(position);
        return object.Add<NavMeshAgent>();
    }

    // Gives whether it came true in time. It is asked after each frame.
    bool RunUntil(float seconds, const std::function<bool()>& condition) {
        for (int frame = 0; static_cast<float>(frame) < seconds * 60; ++frame) {
            Stage.Frame();
            if (condition()) return true;
        }
        return false;
    }
    void Run(float seconds) {
        RunUntil(seconds, [] { return false; });
    }
};

// 300 agents stand along the four sides of a square with 16 pillars, each on the way to the place opposite its own.
struct CrowdedSquare : TestSquare {
    static constexpr float PillarRadius = 0.75f;

    CrowdedSquare() : TestSquare(70) {
        for (int i = 0; i < 16; ++i) {
            SceneObject& pillar = Stage.Create("Pillar", &Surface.Owner());
            pillar.SetPosition(Pillars.emplace_back(Vec3(i % 4 * 10 - 15, 0, i / 4 * 10 - 15)));
            auto& shape = pillar.Add<CapsuleCollider>();
            shape.SetRadius(PillarRadius);
            shape.SetHeight(10);
        }
        Surface.Build();
        for (int i = 0; i < 300; ++i) {
            const Vec3 place = AngleAxis(static_cast<float>(i % 4 * 90), Up) * Vec3((i / 4 - 37) * 0.8f, 0, 32);
            Agents.emplace_back(&Agent(place))->SetDestination(-place);
        }
    }

    bool AllHaveArrived() const {
        return std::ranges::all_of(Agents, [](const NavMeshAgent* agent) {
            return Distance(agent->Owner().Position(), *agent->Destination()) < 0.1f;
        });
    }

    std::vector<Vec3> Pillars;
    std::vector<NavMeshAgent*> Agents;
};

}  // namespace engine
