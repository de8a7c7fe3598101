/*
 * Keeps Bullet's rigid bodies in step with the settings, poses and velocities that callers give,
 * and joins them by links. A rigid body lies at the centre of mass and counts from the space's
 * origin, so poses pass through the mass frame on their way in and out. Bodies and links point at
 * each other: Link::Leave takes the link out of both bodies, and a body drops its links before its
 * space.
 */
#include "engine/physics/space/BallJoint.h"
#include "engine/physics/space/SpaceInside.h"

namespace engine::physics {

namespace {

bool IsFinite(const Vec3& v) { return std::isfinite(LengthSquared(v)); }
bool IsFinite(const RigidTransform& pose) {
    return IsFinite(pose.Position) && std::isfinite(Dot(pose.Rotation, pose.Rotation));
}

}  // namespace

Body::Body() : rigid_(std::make_unique<btRigidBody>(1, nullptr, nullptr)) {
    rigid_->setFlags(0);  // no gyroscopic torque: it needs an inertia about every axis
    ApplySettings();
}

Body::~Body() { Leave(); }

void Body::Enter(Space& space, const RigidTransform& pose) {
    Leave();
    // The old space has been left by now, so a bad pose leaves the body in none.
    if (!IsFinite(pose)) return;
    space_ = &space;
    space.Inside().Bodies.Add(*this);
    SetPose(pose);
}

void Body::Leave() {
    if (!space_) return;
    while (!fixtures_.empty()) fixtures_.back()->Leave();
    while (!links_.empty()) links_.back()->Leave();
    if (suspension_) suspension_->Leave();
    // Link::Leave wakes its bodies and so puts this one back among the awake, hence the removal
    // after the links have gone.
    space_->Inside().Awake.Remove(*this);
    space_->Inside().Bodies.Remove(*this);
    space_ = nullptr;
    target_.reset();
    rigid_->clearForces();
}

void Body::Set(const BodySettings& settings) {
    if (settings == settings_ || !IsFinite(settings.Mass.Frame) ||
        !std::isfinite(settings.Mass.InverseMass + settings.GravityFactor))
        return;
    const BodySettings before = std::exchange(settings_, settings);
    const bool reframed = before.Mass.Frame != settings.Mass.Frame, switched = (before.Mass.InverseMass > 0) != IsDynamic();
    if (reframed) {
        // Moves the rigid body to the new centre of mass while Pose() stays the same. If the
        // centre goes from (0, 0, 0) to (0, 1, 0), the rigid body shifts by 1 along the body's own
        // y.
        const btTransform shift = ToBullet(before.Mass.Frame).inverseTimes(ToBullet(settings.Mass.Frame));
        rigid_->setWorldTransform(rigid_->getWorldTransform() * shift);
        for (Link* link : links_) link->PlaceFrames();
    }
    ApplySettings();
    Wake();
    if (switched) {
        target_.reset();
        hadTarget_ = false;
    }
    if (!reframed && !switched) return;
    // Contact points are kept relative to the centre of mass, so they no longer fit once it has
    // moved.
    for (Fixture* fixture : fixtures_) fixture->DropContacts();
    Disturb();
}

void Body::ApplySettings() {
    rigid_->setLinearFactor(ToBullet(settings_.LinearFreedom));
    rigid_->setAngularFactor(ToBullet(settings_.AngularFreedom));
    // Bullet takes zero inertia as one that nothing can turn. That holds for kinematic bodies, and
    // for others until a finite inverse is set below.
    rigid_->setMassProps(IsDynamic() ? 1.0 / settings_.Mass.InverseMass : 0, AllAxes(0));
    rigid_->setCollisionFlags(IsDynamic() ? btCollisionObject::CF_DYNAMIC_OBJECT : btCollisionObject::CF_STATIC_OBJECT);
    // Inverse inertias of 2, 10 and 50 become 1 about each axis once the body is linked.
    btVector3 inverse = ToBullet(settings_.Mass.InverseInertia);
    // A thin limb spins about its length far too easily for the solver to hold its limits. Linked, it turns about every axis
    // twice as hard as about its hardest.
    if (!links_.empty()) inverse = AllAxes(inverse[inverse.minAxis()] / 2);
    if (IsDynamic() && IsFinite(settings_.Mass.InverseInertia)) rigid_->setInvInertiaDiagLocal(inverse);
    rigid_->updateInertiaTensor();
}

void Body::Disturb() {
    for (const Fixture* fixture : fixtures_) fixture->WakeNeighbours();
    // Backwards, since one that has no place any more leaves.
    for (size_t i = fixtures_.size(); i-- > 0;) space_->Inside().File(*fixtures_[i]);
    for (Link* link : links_)
        if (Body* other = link->Other(*this); other && other->IsDynamic()) other->Wake();
}

RigidTransform Body::Pose() const {
    return space_->Inside().ToWorld(rigid_->getWorldTransform() * ToBullet(settings_.Mass.Frame).inverse());
}

void Body::SetPose(const RigidTransform& pose) {
    if (!IsFinite(pose)) return;
    rigid_->setCenterOfMassTransform(space_->Inside().ToInside(pose) * ToBullet(settings_.Mass.Frame));
    // A target from an earlier MoveTo would carry the body off again.
    target_.reset();
    Wake();
    Disturb();
}

void Body::MoveTo(const RigidTransform& pose) {
    if (IsDynamic()) return SetPose(pose);
    if (!IsFinite(pose)) return;
    target_ = pose;
    Wake();
}

Vec3 Body::CenterOfMass() const { return FromBullet(rigid_->getCenterOfMassPosition() + space_->Inside().Origin); }

Vec3 Body::Velocity() const { return FromBullet(rigid_->getLinearVelocity()); }
Vec3 Body::AngularVelocity() const { return FromBullet(rigid_->getAngularVelocity()); }

void Body::SetVelocity(const Vec3& velocity) {
    if (!IsFinite(velocity)) return;
    rigid_->setLinearVelocity(ToBullet(velocity));
    if (velocity != Zero) Wake();
}

void Body::SetAngularVelocity(const Vec3& velocity) {
    if (!IsFinite(velocity)) return;
    rigid_->setAngularVelocity(ToBullet(velocity));
    if (velocity != Zero) Wake();
}

void Body::AddImpulse(const Vec3& linear, const Vec3& angular) {
    if (!IsDynamic() || !IsFinite(linear) || !IsFinite(angular) || (linear == Zero && angular == Zero)) return;
    rigid_->applyCentralImpulse(ToBullet(linear));
    rigid_->applyTorqueImpulse(ToBullet(angular));
    Wake();
}

void Body::AddForce(const Vec3& force, const Vec3& torque) {
    if (!IsDynamic() || !IsFinite(force) || !IsFinite(torque) || (force == Zero && torque == Zero)) return;
    rigid_->applyCentralForce(ToBullet(force));
    rigid_->applyTorque(ToBullet(torque));
    Wake();
}

Vec3 Body::InertiaTimes(const Vec3& angular) const {
    const btMatrix3x3& axes = rigid_->getWorldTransform().getBasis();
    // A vector times a matrix multiplies by the transpose in Bullet, which here turns world axes
    // into the body's. Unturned, with inertias of 1, 2 and 3, (0, 3, 0) gives (0, 6, 0).
    return FromBullet(axes * (rigid_->getLocalInertia() * (ToBullet(angular) * axes)));
}

void Body::Wake() {
    stillSeconds_ = 0;
    if (space_) space_->Inside().Awake.Add(*this);
}

void Body::Sleep() {
    rigid_->setLinearVelocity(AllAxes(0));
    rigid_->setAngularVelocity(AllAxes(0));
    rigid_->clearForces();
    // The solver takes a kinematic body that stands for part of the ground.
    if (!IsDynamic()) rigid_->setCollisionFlags(btCollisionObject::CF_STATIC_OBJECT);
    if (space_) space_->Inside().Awake.Remove(*this);
}

Link::Link() = default;
Link::~Link() { Leave(); }

void Link::Join(Body& first, Body* second, const LinkSettings& settings) {
    // Joining anew would throw away the impulses that warm start the joint.
    if (&first == first_ && second == second_ && settings == settings_) return;
    Leave();
    if (!IsFinite(settings.InFirst) || !IsFinite(settings.InSecond) || !IsFinite(settings.Lowest + settings.Highest)) return;
    first_ = &first;
    second_ = second;
    settings_ = settings;
    joint_ = std::make_unique<BallJoint>(*first.rigid_, first.space_->Inside().RigidOf(second), settings.Lowest,
                                         settings.Highest, settings.Friction);
    PlaceFrames();
    for (Body* body : {first_, second_}) {
        if (!body) continue;
        // ApplySettings evens out the inertia only if it finds a link in the list, so the entry
        // comes first.
        body->links_.push_back(this);
        body->ApplySettings();
        body->Wake();
    }
}

void Link::Leave() {
    for (Body* body : {std::exchange(first_, nullptr), std::exchange(second_, nullptr)}) {
        if (!body) continue;
        // Goes before ApplySettings, which gives the body its own inertia back once the last link
        // is off the list.
        std::erase(body->links_, this);
        body->ApplySettings();
        body->Wake();
    }
    joint_.reset();
}

void Link::PlaceFrames() {
    const auto fromCenter = [](const Body& body, const RigidTransform& place) {
        // A centre of mass at (0, 1, 0) and a joint at (0, 3, 0), both unturned, give a frame at
        // (0, 2, 0).
        return ToBullet(body.settings_.Mass.Frame).inverseTimes(ToBullet(place));
    };
    joint_->SetFrames(fromCenter(*first_, settings_.InFirst), second_ ? fromCenter(*second_, settings_.InSecond)
                                                                      : first_->space_->Inside().ToInside(settings_.InSecond));
}

// From the root outwards: moving a body changes the errors of what hangs on it.
void Link::Project() {
    // Each link takes one turn per solved step. It is marked before the recursion, so a ring of
    // links ends too.
    if (std::exchange(projected_, solved_) == solved_) return;
    if (second_ && second_->IsDynamic()) {
        // The joint moves only its first body. Links that have this one's second body as their
        // first therefore go before, so that it is already in place when the first is pulled to
        // it.
        for (Link* above : second_->links_)
            if (above->first_ == second_) above->Project();
    }
    joint_->Project();
}

}  // namespace engine::physics
