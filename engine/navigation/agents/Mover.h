#pragma once

#include "engine/navigation/NavMeshAgent.h"
#include "engine/navigation/meshes/TiledMesh.h"

#include <recastnavigation/DetourLocalBoundary.h>
#include <recastnavigation/DetourObstacleAvoidance.h>
#include <recastnavigation/DetourPathCorridor.h>

namespace engine::navigation {

// An agent while it is on: where it stands on which mesh, the corridor of polygons that leads to its destination, and how it
// moves. All but `Sync` rely on a `Sync` since the meshes or the object last changed.
class Mover {
public:
    Mover(NavMeshAgent& agent, const std::array<float, NavAreaCount>& costs);
    ~Mover();
    Mover(const Mover&) = delete;

    NavMeshAgent& Agent;
    Vec3 Velocity{0, 0, 0};

    // Catches up with what has happened to the meshes, the object and the agent's fields.
    void Sync();
    void SetDestination(const std::optional<Vec3>& destination);
    void SetCosts(const std::array<float, NavAreaCount>& costs);

    const TiledMesh* Mesh() const { return mesh_; }  // null: it is on none
    const Vec3& Position() const { return position_; }
    const std::optional<Vec3>& Destination() const { return destination_; }
    NavPathStatus Status() const { return status_; }
    std::vector<Vec3> Corners() const;  // none at the end of the path
    const Vec3& WantedVelocity() const { return wanted_; }

    // The steps of a frame, in order. The first one is true when it is time to look around.
    bool Steer(float seconds);
    // `others` knows of those nearby, and is null when there are none.
    void Dodge(dtObstacleAvoidanceQuery* others);
    void Move(const Vec3& push, float seconds);

private:
    void Place();  // on the nearest mesh, wherever it was before
    void Plan();
    void Review();
    void StepTo(const Vec3& place);
    void Straighten();
    void FollowObject();
    void SetCorridor(const Route& route);
    float DegreesAside(bool isBlocked);
    void MoveObject(float seconds);

    const std::shared_ptr<Registry> registry_ = Registry::Current();
    NavFilter filter_;
    dtQueryFilter areas_;

    // As they were when it last looked.
    const Scene* scene_ = nullptr;
    uint64_t meshChanges_ = 0, tileChanges_ = 0;
    Vec3 objectPosition_{0, 0, 0};

    TiledMesh* mesh_ = nullptr;
    Vec3 position_{0, 0, 0}, positionBefore_{0, 0, 0};  // now, and a frame ago
    dtPathCorridor corridor_;
    dtLocalBoundary walls_;
    std::optional<Vec3> destination_;
    NavPathStatus status_ = NavPathStatus::Invalid;
    bool isCutShort_ = false, mayGetFurther_ = false;

    Vec3 wanted_{0, 0, 0}, dodge_{0, 0, 0};  // the velocity along its path, and what it adds for the sake of others
    float distanceToEnd_ = INFINITY;         // known on the last stretch only
    float secondsToLook_ = 0, secondsBlocked_ = 0;
    float side_ = 1;  // by which it goes round what blocks it: 1 is the right one, -1 the left one
    unsigned looks_ = 0;
};

}  // namespace engine::navigation
