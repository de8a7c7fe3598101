#pragma once

#include "engine/navigation/Navigation.h"
#include "engine/scene/Component.h"

#include <memory>

namespace engine {

namespace navigation {
class Mover;
}

// Walks its object to a destination, after the frame hooks and before the animators, and avoids other agents on the way.
// While it is on, it stands on the nearest mesh of its type, also one that is built later. Whoever moves the object moves
// the agent. Switching it off ends its path.
class NavMeshAgent : public Component {
public:
    NavAgentType agentType = NavAgentType::Humanoid;
    float radius = 0.35f;  // towards other agents; how far it keeps from walls is up to the mesh
    float height = 1.8f;
    float baseOffset = 0;  // of the object above the ground
    float speed = 3.5f;
    float acceleration = 8;
    float angularSpeed = 360;
    float stoppingDistance = 0;
    int avoidancePriority = 50;  // it gives way to those with its own number or a lower one
    uint32_t areaMask = AllNavAreas;
    bool updatePosition = true;  // off: it only plans, and something else moves the object
    bool updateRotation = true;

    // It brakes and stands, and keeps its path. A new destination does not change that.
    bool IsStopped = false;

    NavMeshAgent();
    ~NavMeshAgent() override;

    // Plans within the call; the same destination again costs nothing. False when there is no path, not even a partial one.
    // It tries again by itself when the meshes change.
    bool SetDestination(const Vec3& destination);
    std::optional<Vec3> Destination() const;  // as it was given
    void ResetPath();
    void SetAreaCost(NavArea area, float cost);  // plans again, if that is a change

    NavPathStatus PathStatus() const;
    bool HasPath() const { return PathStatus() != NavPathStatus::Invalid; }
    float RemainingDistance() const;  // along the path; 0 at its end, and without one
    Vec3 SteeringTarget() const;      // the next corner; its own place when there is none

    bool IsOnNavMesh() const;
    // Puts the object elsewhere, at rest and without a path. False when no mesh is near.
    bool Warp(const Vec3& position);
    Vec3 Velocity() const;
    void SetVelocity(const Vec3& velocity);

    void OnEnable() override;
    void OnDisable() override;

private:
    navigation::Mover* Synced() const;  // null while it is off

    std::array<float, NavAreaCount> costs_ = NavFilter().Costs;
    std::unique_ptr<navigation::Mover> mover_;
};

}  // namespace engine
