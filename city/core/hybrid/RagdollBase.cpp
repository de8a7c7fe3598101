#include "city/core/RagdollBase.h"

#include "engine/animation/Animator.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(RagdollBase) {}

namespace {

void Simulate(RigidBody& body, bool on) {
    body.SetKinematic(!on);
    body.SetDetectsCollisions(on);
}

}  // namespace

void RagdollBase::OnCreate() {
    for (Collider* collider : Owner().GetAllInChildren<Collider>(/*includeInactive=*/true)) {
        const SceneObject& bone = collider->Owner();
        if (&bone == &Owner()) continue;
        shapes_.push_back({collider, bone.LocalPosition(), bone.LocalRotation()});
        // Between a hull and the road, the bones would throw the car into the air. Whoever runs past would kick the dead aside.
        collider->LetPass(Layers::MaskOf({"Car", "Character"}));
        collider->Owner().SetLayer(Layers::IndexOf("Fallen"));  // they lie on each other
    }
    for (RigidBody* body : Owner().GetAllInChildren<RigidBody>(/*includeInactive=*/true))
        if (&body->Owner() != &Owner()) bodies_.push_back(body);
}

void RagdollBase::SwitchActiveState(bool isActive, const Vec3& forceDirection, float forceMultiplier) {
    impulse_ = forceDirection * (DEFAULT_RAGDOLL_FORCE * forceMultiplier);
    SwitchActiveState(isActive);
}

void RagdollBase::SwitchActiveState(bool isActive, SceneObject*) {
    if (auto* collider = Owner().Get<Collider>()) collider->SetEnabled(!isActive);
    if (auto* body = Owner().Get<RigidBody>()) Simulate(*body, !isActive);
    if (auto* animator = Owner().Get<Animator>()) animator->SetEnabled(!isActive);

    for (const Ref<RigidBody>& body : bodies_)
        if (body) Simulate(*body, isActive);
    for (const BoneShape& shape : shapes_) {
        if (!shape.Collider) continue;
        shape.Collider->SetEnabled(isActive);
        if (isActive) continue;
        shape.Collider->Owner().SetLocalPosition(shape.LocalPosition);
        shape.Collider->Owner().SetLocalRotation(shape.LocalRotation);
    }
    restsLater_.Stop();
    if (!isActive) return;
    restsLater_ = StartRoutine(StayPut());
    // Where cars and people are entities, this physics may rest. Nobody would fall.
    ScenePhysics::SetStepping(true);
    if (impulse_ == Vec3(0)) return;
    for (const Ref<RigidBody>& body : bodies_)
        if (body) body->AddForce(impulse_, ForceMode::Impulse);
}

// Two who lie on each other keep each other awake, so after some seconds it is enough that nobody moves much.
Routine RagdollBase::StayPut() {
    constexpr float Soonest = 1, Latest = 6;  // seconds
    constexpr float Creeping = 0.5f;          // m/s
    const double latest = GetStage().Time.Now().Elapsed + Latest;
    const auto moves = [&](const Ref<RigidBody>& body) {
        if (!body || body->IsSleeping()) return false;
        return GetStage().Time.Now().Elapsed < latest || Length(body->Velocity()) > Creeping;
    };
    co_await Seconds(Soonest);
    while (std::ranges::any_of(bodies_, moves)) co_await NextFrame();
    for (const Ref<RigidBody>& body : bodies_)
        if (body) body->SetKinematic(true);
}

}  // namespace city
