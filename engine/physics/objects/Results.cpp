// What a step does to scene objects: it moves them, and then tells them what they touched.
#include "engine/physics/Colliders.h"
#include "engine/physics/Contact.h"
#include "engine/physics/RigidBody.h"
#include "engine/physics/objects/StagePhysics.h"
#include "engine/scene/Hooks.h"
#include "engine/scene/Stage.h"

#include <algorithm>

namespace engine::physics {

namespace {

template <typename Argument>
struct TouchHook {
    Hook Bit;
    std::string_view Name;
    void (Component::*Call)(Argument);
};

// By TouchPhase.
constexpr TouchHook<const Contact&> ContactHooks[] = {{HookContactEnter, "OnContactEnter", &Component::OnContactEnter},
                                                      {HookContactStay, "OnContactStay", &Component::OnContactStay},
                                                      {HookContactExit, "OnContactExit", &Component::OnContactExit}};
constexpr TouchHook<Collider&> TriggerHooks[] = {{HookTriggerEnter, "OnTriggerEnter", &Component::OnTriggerEnter},
                                                 {HookTriggerStay, "OnTriggerStay", &Component::OnTriggerStay},
                                                 {HookTriggerExit, "OnTriggerExit", &Component::OnTriggerExit}};

// The components that have a hook, on the collider's object and on that of its body.
std::vector<Component*> Listeners(const Collider& collider, const RigidBody* body, Hook hook) {
    std::vector<Component*> listeners;
    const auto collect = [&](const SceneObject& object) {
        for (Component* component : object.Components())
            if (component->Type().Hooks & hook) listeners.push_back(component);
    };
    collect(collider.Owner());
    if (body && &body->Owner() != &collider.Owner()) collect(body->Owner());
    return listeners;
}

template <typename Argument>
void Tell(std::span<Component* const> listeners, const TouchHook<Argument>& hook, std::type_identity_t<Argument> argument) {
    for (Component* listener : listeners)
        if (listener->IsActiveAndEnabled()) GuardHook(*listener, hook.Name, [&] { (listener->*hook.Call)(argument); });
}

int DepthOf(const SceneObject& object) { return object.Parent() ? 1 + DepthOf(*object.Parent()) : 0; }

}  // namespace

void StagePhysics::Step(float seconds) {
    if (!IsStepping) return;
    const std::vector<std::shared_ptr<Space>> spaces = Spaces();
    for (const auto& space : spaces) {
        space->SetGravity(Gravity);
        space->Step(seconds);
    }
    TakePoses(spaces);
    for (const auto& space : spaces)
        for (const Touching& touch : space->Touches()) RaiseHooks(*space, touch);
}

void StagePhysics::TakePoses(std::span<const std::shared_ptr<Space>> spaces) {
    for (const Ref<RigidBody>& body : smoothed_)
        if (body) body->state_->Before = body->state_->After;
    smoothed_.clear();
    for (const Ref<RigidBody>& body : std::exchange(jumped_, {})) {
        if (!body) continue;
        body->state_->HasJumped = false;
        Queue(*body);
    }
    for (const auto& space : spaces) {
        for (const Body* moved : space->Moved()) {
            RigidBody& body = *static_cast<RigidBody*>(moved->Owner);
            body.state_->Before = std::exchange(body.state_->After, moved->Pose());
            if (body.interpolates_) smoothed_.emplace_back(body);
            Queue(body);
        }
    }
    ShowQueued(1);
}

void StagePhysics::ShowSmoothed(float share) {
    if (smoothed_.empty()) return;
    Settle();
    for (const Ref<RigidBody>& body : smoothed_)
        if (body) Queue(*body);
    ShowQueued(IsStepping ? share : 1);
}

void StagePhysics::Queue(RigidBody& body) {
    if (body.state_->Moving.GetSpace() && !std::exchange(body.state_->IsToBeShown, true)) toShow_.push_back(&body);
}

void StagePhysics::ShowQueued(float share) {
    // Parents first. Moving one queues the bodies below it that are not waiting already.
    std::ranges::stable_sort(toShow_, {}, [](const RigidBody* body) { return DepthOf(body->Owner()); });
    for (size_t i = 0; i < toShow_.size(); ++i) {
        showing_ = toShow_[i];
        BodyState& state = *showing_->state_;
        state.IsToBeShown = false;
        RigidTransform pose = state.After;
        if (share < 1 && showing_->interpolates_)
            pose = {Lerp(state.Before.Position, pose.Position, share), Slerp(state.Before.Rotation, pose.Rotation, share)};
        showing_->Owner().SetPositionAndRotation(pose.Position, pose.Rotation);
        state.Shown = PoseOf(showing_->Owner());
    }
    showing_ = nullptr;
    toShow_.clear();
}

// Hooks may destroy anything. Its memory stays until the end of the frame.
void StagePhysics::RaiseHooks(const Space& space, const Touching& touch) {
    Collider* const sides[] = {&ColliderOf(*touch.First), &ColliderOf(*touch.Second)};
    // Asked once: a bullet that switches its collider off when it hits must still be felt by its target.
    if (!sides[0]->IsActiveAndEnabled() || !sides[1]->IsActiveAndEnabled()) return;
    // A wheel's ground is no news to its car, which would take it for a crash, nor the wheel to the ground.
    RigidBody* const bodies[] = {touch.IsWheel ? nullptr : sides[0]->state_->Carrier, sides[1]->state_->Carrier};
    const auto phase = static_cast<size_t>(touch.Phase);

    for (int side = 0; side < (touch.IsWheel ? 1 : 2); ++side) {
        Collider &own = *sides[side], &other = *sides[!side];
        if (touch.IsTrigger) {
            Tell(Listeners(own, bodies[side], TriggerHooks[phase].Bit), TriggerHooks[phase], other);
            continue;
        }
        // Sleepers are worth a report only to somebody who waits for it.
        const bool waits = !Listeners(own, bodies[side], HookContactStay).empty();
        own.state_->Placed.Reports = waits ? Reporting::Always : Reporting::WhileAwake;

        const std::vector<Component*> listeners = Listeners(own, bodies[side], ContactHooks[phase].Bit);
        if (listeners.empty()) continue;
        const float sign = side == 0 ? 1 : -1;
        std::vector<ContactPoint> points;
        for (const TouchPoint& point : space.PointsOf(touch)) points.push_back({point.Position, point.Normal * sign});
        RigidBody* otherBody = bodies[!side];
        Tell(listeners, ContactHooks[phase],
             {&own, &other, otherBody, otherBody ? &otherBody->Owner() : &other.Owner(), points, touch.RelativeVelocity * -sign,
              touch.Impulse});
    }
}

}  // namespace engine::physics
