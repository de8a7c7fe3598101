#pragma once

#include "engine/physics/Solid.h"
#include "engine/scene/Component.h"

#include <memory>
#include <optional>

namespace engine {

class Scene;
namespace navigation {
struct Registry;
}

struct NavObstacleSettings {
    Vec3 Center{0, 0, 0};
    Vec3 Size{1, 1, 1};
    bool Carve = false;          // it cuts a hole into the meshes
    float MoveThreshold = 0.1f;  // metres that a corner goes before the box counts as moved
    float TimeToStationary = 0.5f;
    bool CarveOnlyStationary = false;
};

// For each component that has these settings.
template <typename TComponent>
void DescribeObstacle(FieldList<TComponent>& field) {
    using T = NavObstacleSettings;
    field("center", &T::Center).Unit("m");
    field("size", &T::Size).Range(0, 1000).Unit("m");
    field("carve", &T::Carve).Help("It cuts a hole into the navigation meshes");
    field("moveThreshold", &T::MoveThreshold).Range(0, 10).Unit("m").ShowIf("carve").Help("Until the hole follows");
    field("timeToStationary", &T::TimeToStationary).Range(0, 60).Unit("s").ShowIf("carve");
    field("carveOnlyStationary", &T::CarveOnlyStationary).ShowIf("carve").Help("There is no hole while it moves");
}

// A box in the way of everybody in its world, while it exists. Plans lead round its hole, which each mesh widens by its
// radius. As long as it has none, agents dodge it when they get near.
class NavObstacle {
public:
    explicit NavObstacle(const SceneObject* worldOf = nullptr);
    ~NavObstacle();
    NavObstacle(const NavObstacle&) = delete;

    // Once a frame.
    void Follow(const NavObstacleSettings& settings, const RigidTransform& place, float seconds);

    const std::optional<Solid>& Box() const { return box_; }
    const std::optional<Solid>& Hole() const { return hole_; }
    const Vec3& Velocity() const { return velocity_; }
    const Scene* World() const { return world_; }

private:
    void SetHole(const std::optional<Solid>& hole);

    std::shared_ptr<navigation::Registry> registry_;
    const Scene* world_;
    std::optional<Solid> box_, rest_, hole_;  // as it is, as it was when it last counted as moved, and as it is cut
    Vec3 velocity_{0, 0, 0};
    float secondsAtRest_ = 0;
};

// The same on a scene object, while the component is on. It grows with the object.
class NavMeshObstacle : public Component, public NavObstacleSettings {
public:
    void OnLateFrame() override;
    void OnDisable() override { obstacle_.reset(); }

private:
    std::optional<NavObstacle> obstacle_;
};

}  // namespace engine
