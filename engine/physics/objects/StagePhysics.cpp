/*
 * Carries changes of scene objects over into the physics spaces. Note and its relatives put
 * bodies, colliders and joints on lists, with a flag on the item against double entries, and
 * Settle works the lists off through the Place methods and Weigh. Placing one thing may note
 * others: a body that enters a space notes its colliders and joints, and a collider that changes
 * marks its body for weighing. Spaces() settles before it hands anything out, so a step starts
 * from the current state of the scene. The constructor ties stepping and the showing of smoothed
 * poses to the stage.
 */
#include "engine/physics/objects/StagePhysics.h"

#include "engine/base/Log.h"
#include "engine/physics/Joint.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/physics/WheelCollider.h"
#include "engine/physics/space/Link.h"
#include "engine/scene/Injection.h"
#include "engine/scene/Stage.h"

#include <algorithm>

namespace engine::physics {

namespace {

// The service of a scene that has a world of its own.
struct OwnSpace {
    std::shared_ptr<Space> World;
};

// A template counts as absent even when it is enabled, and is taken out like something switched
// off.
bool IsPresent(const Component& component) { return component.IsActiveAndEnabled() && !component.Owner().IsTemplate(); }

// A bone of a ragdoll that is off. It stays out of the space and its object is not watched, so animating it costs nothing here.
bool IsDormant(const RigidBody& body) {
    // Looks at the collider on the body's own object alone. A body without one there is not
    // dormant.
    if (!body.IsKinematic() || body.DetectsCollisions()) return false;
    const Collider* collider = body.Owner().Get<Collider>();
    return collider && !collider->Enabled();
}

// By the local places alone: those in the world would differ by rounding each time the body moves.
RigidTransform PlaceBelow(const SceneObject& object, const SceneObject& above) {
    // Climbs from the object to the one above, applying scale, turn and shift at each level; the
    // latter must be the object itself or an ancestor. Body poses carry no scale, so that of the
    // upper object goes into the position at the end: a child at (1, 0, 0) below a body scaled by
    // 2 lands at (2, 0, 0).
    RigidTransform place;
    for (const SceneObject* at = &object; at != &above; at = at->Parent()) {
        place = {at->LocalPosition() + at->LocalRotation() * (at->LocalScale() * place.Position),
                 at->LocalRotation() * place.Rotation};
    }
    place.Position *= above.Scale();
    return place;
}

// 1 lets an axis move and 0 holds it: with Y frozen the result is (1, 0, 1).
Vec3 FreedomOf(Axes frozen) { return Vec3(!HasAny(frozen, Axes::X), !HasAny(frozen, Axes::Y), !HasAny(frozen, Axes::Z)); }

// Carries out what was noted. That may note more of the same kind.
template <typename T, typename Work>
void Drain(std::vector<Ref<T>>& noted, const Work& work) {
    // By index and with the size read anew, because the work may append to this very list and so
    // move its memory. Items destroyed since they were noted are skipped.
    for (size_t i = 0; i < noted.size(); ++i)
        if (T* item = noted[i].Get()) work(*item);
    noted.clear();
}

}  // namespace

RigidTransform PoseOf(const SceneObject& object) { return {object.Position(), object.Rotation()}; }

StagePhysics::StagePhysics(Stage& stage) : stage_(stage), space_(std::make_shared<Space>()) {
    stage.AfterStep = [this](float seconds) { Step(seconds); };
    // Before steps run, smoothed objects go to the true pose of the last step, so that code in the
    // steps does not see one drawn in between. Afterwards they are shown at the given share
    // between the last two.
    stage.OnStepsBegin.Add([this] {
        inSteps_ = true;
        ShowSmoothed(1);
    });
    stage.OnStepsEnd.Add([this](float share) {
        inSteps_ = false;
        ShowSmoothed(share);
    });
}

StagePhysics& StagePhysics::Current() {
    Stage& stage = Stage::Current();
    Services& services = stage.GetServices();
    if (StagePhysics* physics = services.Find<StagePhysics>()) return *physics;
    services.Bind<StagePhysics>(std::make_unique<StagePhysics>(stage));
    return *services.Find<StagePhysics>();
}

float StagePhysics::SecondsPassing() const { return inSteps_ ? stage_.Time.FixedStep : stage_.Time.Now().Delta; }

void StagePhysics::GiveOwnWorld(Scene& scene, const Vec3& origin) {
    const auto space = std::make_shared<Space>(origin);
    scene.GetServices().Bind<OwnSpace>(std::make_unique<OwnSpace>(space));
    std::erase_if(sceneSpaces_, [](const auto& other) { return other.expired(); });
    sceneSpaces_.push_back(space);
    // The space is bound already, so the next Settle finds that SpaceOf differs from where these
    // bodies are and lets them enter it. Joints need no note here, as Enter sees to them.
    for (const SceneObject* root : scene.Roots()) {
        for (RigidBody* body : root->GetAllInChildren<RigidBody>()) Note(*body);
        for (Collider* collider : root->GetAllInChildren<Collider>()) Note(*collider);
    }
}

const std::shared_ptr<Space>& StagePhysics::SpaceOf(const SceneObject* object) const {
    // As long as no scene was given a space, the search through the scene's services is spared.
    Scene* scene = object && !sceneSpaces_.empty() ? object->GetScene() : nullptr;
    const OwnSpace* own = scene ? scene->GetServices().Find<OwnSpace>() : nullptr;
    return own ? own->World : space_;
}

// The shared pointers keep the spaces alive while the caller works, even if a hook does away with
// a scene during the step.
std::vector<std::shared_ptr<Space>> StagePhysics::Spaces() {
    Settle();
    std::vector spaces{space_};
    for (const auto& weak : sceneSpaces_)
        if (auto space = weak.lock()) spaces.push_back(std::move(space));
    return spaces;
}

void StagePhysics::Note(Collider& collider) {
    // Numbers start at 1, so 0 marks a collider without one. It keeps its number however often it
    // is noted again.
    if (collider.order_ == 0) collider.order_ = ++lastOrder_;
    if (!std::exchange(collider.noted_, true)) colliders_.emplace_back(collider);
}

void StagePhysics::Note(RigidBody& body) {
    if (!std::exchange(body.noted_, true)) bodies_.emplace_back(body);
}

void StagePhysics::Note(Joint& joint) {
    if (!std::exchange(joint.noted_, true)) joints_.emplace_back(joint);
}

void StagePhysics::NoteMove(Collider& collider) {
    if (!showing_ && collider.Enabled()) Note(collider);  // else it only went along with its body
}

void StagePhysics::NoteMove(RigidBody& body) {
    // The first test drops the move that ShowQueued itself is making, which would otherwise be
    // settled for nothing.
    if (&body == showing_ || IsDormant(body)) return;
    // Another body has moved the parent. That takes a kinematic body along, while the others stay where physics has them.
    if (showing_ && !body.isKinematic_ && body.state_->Moving.GetSpace()) Queue(body);
    else Note(body);
}

void StagePhysics::NoteJump(RigidBody& body) {
    // With both ends equal, smoothing shows the new place at any share instead of sweeping across
    // the gap.
    body.state_->Before = body.state_->After = body.state_->Moving.Pose();
    if (!std::exchange(body.state_->HasJumped, true)) jumped_.emplace_back(body);
}

void StagePhysics::Remove(Collider& collider) {
    // Without a state it was never placed, and Attach below would have nothing to work on.
    if (!collider.state_) return;
    collider.state_->Placed.Leave();
    Attach(collider, nullptr);
}

void StagePhysics::Remove(RigidBody& body) {
    body.state_->Moving.Leave();
    // The list is emptied first and the carriers are cleared by hand, since Attach would erase
    // from it during the loop and have the leaving body weighed. The colliders are noted so that
    // they find a new place without this body.
    for (Collider* collider : std::exchange(body.state_->Colliders, {})) {
        collider->state_->Carrier = nullptr;
        Note(*collider);
    }
}

// The order matters. A collider is taken out if its body has no space yet, weighing reads what the
// colliders have settled, and a joint needs its bodies in their spaces.
void StagePhysics::Settle() {
    Drain(bodies_, [this](RigidBody& body) { Place(body); });
    Drain(colliders_, [this](Collider& collider) { Place(collider); });
    Drain(unweighed_, [this](RigidBody& body) { Weigh(body); });
    Drain(joints_, [this](Joint& joint) { Place(joint); });
}

void StagePhysics::Place(RigidBody& body) {
    // Cleared before the work, so that a change made meanwhile can be noted again.
    body.noted_ = false;
    if (IsDormant(body)) return Remove(body);
    body.Owner().WatchPlace();
    if (!IsPresent(body)) return Remove(body);
    if (body.Owner().Get<RigidBody>() != &body) {  // they would move their object in turn, for ever
        Log::Error("'{}' has a second RigidBody, which is switched off", body.Name());
        return body.SetEnabled(false);
    }

    Body& moving = body.state_->Moving;
    const std::shared_ptr<Space>& space = SpaceOf(&body.Owner());
    if (moving.GetSpace() != space.get()) Enter(body, space);
    else FollowObject(body);
    if (std::exchange(body.state_->IsUnweighed, false)) Unweigh(body);
    // The mass is passed on as it is, because working it out is left to Weigh.
    moving.Set({moving.Settings().Mass, body.drag_, body.angularDrag_, body.usesGravity_ ? 1.0f : 0.0f,
                FreedomOf(body.frozenPosition_), FreedomOf(body.frozenRotation_)});
}

void StagePhysics::Enter(RigidBody& body, const std::shared_ptr<Space>& space) {
    // Leaves the old space before World lets go of it below.
    Remove(body);
    BodyState& state = *body.state_;
    state.World = space;
    // All poses start out equal, so nothing is smoothed from an earlier place and FollowObject
    // sees no move by other code.
    state.Before = state.After = state.Shown = PoseOf(body.Owner());
    state.Moving.Enter(*space, state.Shown);
    state.IsUnweighed = true;
    for (Collider* collider : body.Owner().GetAllInChildren<Collider>()) Note(*collider);
    for (Joint* joint : body.Owner().GetAll<Joint>()) Note(*joint);
    // This empties the list. Place(Joint) enters those that still connect to this body again, and
    // others drop out.
    Drain(state.Joints, [this](Joint& joint) { Note(joint); });
}

// Place and turn count apart: whoever only turns an interpolated object must not pull its body back.
void StagePhysics::FollowObject(RigidBody& body) {
    // Say a step went from x = 0 to 1 and the object is drawn at 0.5. Code that turns it leaves
    // 0.5 equal to Shown, so the body stays at 1 and takes over the rotation alone. A part that
    // did change also overwrites Before and After, or smoothing would drag the object back.
    BodyState& state = *body.state_;
    const RigidTransform now = PoseOf(body.Owner());
    if (now == state.Shown) return;
    RigidTransform pose = state.Moving.Pose();
    if (now.Position != state.Shown.Position) pose.Position = state.Before.Position = state.After.Position = now.Position;
    if (now.Rotation != state.Shown.Rotation) pose.Rotation = state.Before.Rotation = state.After.Rotation = now.Rotation;
    state.Shown = now;
    state.Moving.SetPose(pose);
}

void StagePhysics::Place(Collider& collider) {
    SceneObject& owner = collider.Owner();
    if (collider.Enabled()) owner.WatchPlace();
    collider.noted_ = false;
    if (!IsPresent(collider)) return Remove(collider);

    ColliderState& state = collider.State();
    RigidBody* body = collider.AttachedBody();
    if (body && !body->state_->Moving.GetSpace()) return Remove(collider);  // it has no place
    // The mask keeps the shift within 32 bits, so layer 33 shares bit 1 with layer 1. Below a body
    // the place is relative to it, and the body's own motion does not count as a change.
    const FixtureSettings settings{.Shape = collider.Shape(),
                                   .Place = body ? PlaceBelow(owner, body->Owner()) : PoseOf(owner),
                                   .Filter = {1u << (owner.Layer() & 31), ~collider.passingLayers_},
                                   .Friction = collider.friction_,
                                   .IsTrigger = collider.isTrigger_,
                                   .Walks = &collider.Type() == &TypeInfo::Of<WalkingCapsule>()};
    Attach(collider, body);
    // Compared before Set overwrites the old settings, so that noting a collider that is unchanged
    // costs no weighing.
    if (body && settings != state.Placed.Settings()) Unweigh(*body);
    const std::shared_ptr<Space>& space = SpaceOf(&owner);
    // Set even if the fixture leaves again at once, since Weigh reads shape and place from these
    // settings.
    state.Placed.Set(*space, body ? &body->state_->Moving : nullptr, settings);
    if (body && !body->detectsCollisions_) state.Placed.Leave();
    // Replaced last, when the fixture is no longer in the space this may release.
    state.World = space;
}

// Keeps both directions in step: the collider's Carrier and the body's list of colliders.
void StagePhysics::Attach(Collider& collider, RigidBody* body) {
    RigidBody* before = std::exchange(collider.state_->Carrier, body);
    if (before == body) return;
    if (before) {
        std::erase(before->state_->Colliders, &collider);
        // The suspension may still point to a wheel that is leaving. Weigh mounts those that
        // remain.
        before->state_->Wheels.Leave();
        Unweigh(*before);
    }
    if (body) {
        body->state_->Colliders.push_back(&collider);
        Unweigh(*body);
    }
}

void StagePhysics::Unweigh(RigidBody& body) {
    // Checking the last entry catches a run of colliders of one body. A body listed twice is
    // merely weighed twice, with the same result.
    if (unweighed_.empty() || unweighed_.back() != &body) unweighed_.emplace_back(body);
}

void StagePhysics::Weigh(RigidBody& body) {
    BodyState& state = *body.state_;
    // Nothing is lost by leaving here, as Enter marks the body for weighing again.
    if (!state.Moving.GetSpace()) return;
    std::vector<PlacedShape> shapes;
    std::vector<Wheel*> wheels;
    for (Collider* collider : state.Colliders) {
        const FixtureSettings& placed = collider->state_->Placed.Settings();
        // Wheels and triggers add no shape to the mass; wheels go to the suspension instead.
        if (auto* wheel = dynamic_cast<WheelCollider*>(collider)) wheels.push_back(&wheel->FitInto(placed.Place));
        else if (!placed.IsTrigger) shapes.push_back({placed.Shape, placed.Place});
    }
    BodySettings settings = state.Moving.Settings();
    settings.Mass = MassOf(shapes, body.isKinematic_ ? 0 : body.mass_, body.centerOfMass_);
    state.Moving.Set(settings);
    // A sleeping body would not react to its new mass or shape.
    state.Moving.Wake();
    state.Wheels.Mount(state.Moving, std::move(wheels));
}

void StagePhysics::Place(Joint& joint) {
    joint.noted_ = false;
    RigidBody *own = joint.Owner().Get<RigidBody>(), *other = joint.ConnectedBody();
    if (!own || !IsDormant(*own)) joint.Owner().WatchPlace();
    // Entered once, so that the other body can note this joint when it enters a space.
    if (other && std::ranges::count(other->state_->Joints, Ref(joint)) == 0) other->state_->Joints.emplace_back(joint);

    const Space* space = own ? own->state_->Moving.GetSpace() : nullptr;
    // A connected body must be a different one in the same space; without any, the joint holds
    // only if it may hang on the world. One that fails here gets another try when either body
    // enters a space.
    const bool hasHold = other ? other != own && other->state_->Moving.GetSpace() == space : joint.hangsOnWorld_;
    if (!IsPresent(joint) || !space || !hasHold) return joint.link_->Leave();
    // Limits are kept in degrees but joined in radians: 90 becomes about 1.57.
    joint.link_->Join(own->state_->Moving, other ? &other->state_->Moving : nullptr,
                      {joint.InOwnBody(), joint.InConnectedBody(), joint.lowerLimits_ * DegreesToRadians,
                       joint.upperLimits_ * DegreesToRadians, joint.friction_});
}

}  // namespace engine::physics

namespace engine::ScenePhysics {

using physics::StagePhysics;

Vec3 Gravity() { return StagePhysics::Current().Gravity; }
// Reaches the spaces at the start of the next step, which hands it to each of them.
void SetGravity(const Vec3& gravity) { StagePhysics::Current().Gravity = gravity; }
bool IsStepping() { return StagePhysics::Current().IsStepping; }
// While off, Step returns at once and smoothed objects are shown at their full last pose.
void SetStepping(bool steps) { StagePhysics::Current().IsStepping = steps; }
void GiveOwnWorld(Scene& scene, const Vec3& origin) { StagePhysics::Current().GiveOwnWorld(scene, origin); }
// Asks the scene directly, so the question does not create a StagePhysics.
bool HasOwnWorld(Scene& scene) { return scene.GetServices().Find<physics::OwnSpace>() != nullptr; }

}  // namespace engine::ScenePhysics
