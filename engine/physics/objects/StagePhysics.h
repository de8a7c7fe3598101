#pragma once

#include "engine/physics/Queries.h"
#include "engine/physics/space/Space.h"
#include "engine/physics/space/Suspension.h"
#include "engine/scene/Object.h"

namespace engine {
class Joint;
class RigidBody;
class Scene;
class Stage;
}  // namespace engine

namespace engine::physics {

// Colliders and bodies hold on to their space: one that is moved out of a scene may outlive that scene's.
struct ColliderState {
    std::shared_ptr<Space> World;
    Fixture Placed;
    RigidBody* Carrier = nullptr;
    PhysicsShape Shape;
    std::optional<Vec3> ShapeScale;  // none: the shape is out of date
};

struct BodyState {
    std::shared_ptr<Space> World;
    Body Moving;
    Suspension Wheels;
    std::vector<Collider*> Colliders;
    std::vector<Ref<Joint>> Joints;  // that hang on it
    RigidTransform Before, After;    // the last step
    RigidTransform Shown;            // where the object was left: if it is elsewhere, other code moved it
    bool IsUnweighed = true;         // its mass, or what its colliders and wheels are, has changed
    bool HasJumped = false;          // since the last step
    bool IsToBeShown = false;
};

// Keeps the spaces of a stage up to date with its objects, steps them, and brings the results back. Changes are only noted;
// the next query or step carries them out, so that building and moving things costs next to nothing.
class StagePhysics {
public:
    explicit StagePhysics(Stage& stage);
    static StagePhysics& Current();  // made on first use, and kept by the stage

    Vec3 Gravity{0, -9.81f, 0};
    bool IsStepping = true;
    float SecondsPassing() const;  // of the step or frame whose hooks run

    void Note(Collider& collider);
    void Note(RigidBody& body);
    void Note(Joint& joint);
    void NoteMove(Collider& collider);
    void NoteMove(RigidBody& body);
    void NoteJump(RigidBody& body);  // its object is to follow after the next step
    void Unweigh(RigidBody& body);   // its colliders or wheels have changed
    // At once, since what is destroyed is not there to be settled.
    void Remove(Collider& collider);
    void Remove(RigidBody& body);
    void Settle();

    void GiveOwnWorld(Scene& scene, const Vec3& origin);
    const std::shared_ptr<Space>& SpaceOf(const SceneObject* object) const;  // null: the stage's
    std::vector<std::shared_ptr<Space>> Spaces();

private:
    // StagePhysics.cpp: from objects to spaces.
    void Place(RigidBody& body);
    void Place(Collider& collider);
    void Place(Joint& joint);
    void Enter(RigidBody& body, const std::shared_ptr<Space>& space);
    void FollowObject(RigidBody& body);
    void Attach(Collider& collider, RigidBody* body);
    void Weigh(RigidBody& body);

    // Results.cpp: from spaces to objects.
    void Step(float seconds);
    void TakePoses(std::span<const std::shared_ptr<Space>> spaces);
    void ShowSmoothed(float share);
    void Queue(RigidBody& body);
    void ShowQueued(float share);
    void RaiseHooks(const Space& space, const Touching& touch);

    Stage& stage_;
    std::shared_ptr<Space> space_;
    std::vector<std::weak_ptr<Space>> sceneSpaces_;  // kept by their scenes
    uint64_t lastOrder_ = 0;
    bool inSteps_ = false;

    std::vector<Ref<Collider>> colliders_;
    std::vector<Ref<RigidBody>> bodies_, unweighed_, jumped_;
    std::vector<Ref<Joint>> joints_;

    std::vector<Ref<RigidBody>> smoothed_;  // that moved in the last step, and interpolate
    std::vector<RigidBody*> toShow_;
    RigidBody* showing_ = nullptr;  // whose object is being moved right now
};

RigidTransform PoseOf(const SceneObject& object);
inline Collider& ColliderOf(const Fixture& fixture) { return *static_cast<Collider*>(fixture.Owner); }
Hit HitOf(const Strike& strike);

}  // namespace engine::physics
