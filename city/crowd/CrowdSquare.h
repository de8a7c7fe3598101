#pragma once

#include "city/crowd/Components.h"
#include "city/crowd/PedestrianSkins.h"
#include "engine/frame/FrameLoop.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/SceneView.h"

namespace city {

// People without a city, for tests, benchmarks and pictures. They stay where they are put, and do what they are told. It makes
// a stage and the default world.
class CrowdSquare {
public:
    // `furnish` may change the recipe before anybody is made from it, and add to the scene.
    explicit CrowdSquare(const SkinChoice& choice, const std::function<void(CrowdRecipe&, SceneObject& root)>& furnish = {});
    ~CrowdSquare();

    engine::Stage& Stage() { return stage_; }
    EntityManager& Entities() const;
    SceneCamera& Camera() const { return *camera_; }
    PedestrianSkins& Skins() const { return *skins_; }
    float Now() const;

    // In view. The heading is in degrees.
    Entity Add(int skinIndex, const Vec3& position, MovementState movement = MovementState::Walking, float heading = 0);
    // Rows along x, which begin at the origin and go on along z. All skins take part, and each stands a little askew.
    std::vector<Entity> AddGrid(int count, int inARow, float spacing);

    void SetInView(Entity pedestrian, bool isInView) const;  // out of it they stay in range
    void SetMovement(Entity pedestrian, MovementState movement) const;
    // Enters or changes a custom state; Default leaves it.
    void SetCustomState(Entity pedestrian, AnimationState state) const;

    void Frame(float seconds = 0.02f) { loop_.Frame(seconds); }
    void Run(float seconds);
    const MeshList& Look();  // through the camera

private:
    engine::Stage stage_;
    FrameLoop loop_{stage_};
    Ref<SceneCamera> camera_;
    Ref<PedestrianSkins> skins_;
    Entity template_;
    SceneView view_;
    MeshList list_;
};

}  // namespace city
