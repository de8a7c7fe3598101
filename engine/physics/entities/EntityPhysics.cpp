/*
 * Carries the physics components of entities into a space, steps it and carries the results back.
 * Take gives an entity a counterpart that remembers the pose and velocity last exchanged, so that
 * just what other code changed is passed on. Solve then steps, Export writes poses and velocities
 * back, and RaiseEvents lists contacts and trigger events. RaiseEvents must come after Export,
 * since it clears the flag that Export checks. Casts ask the same space.
 */
#include "engine/physics/entities/EntityPhysics.h"

#include "engine/physics/space/Batches.h"

#include <algorithm>

namespace engine {

using namespace physics;

namespace {

constexpr BodyMass Kinematic{.InverseMass = 0, .InverseInertia = Zero};

Entity EntityOf(const Fixture& fixture) { return static_cast<const EntityBody*>(fixture.Owner)->Self; }

std::optional<BodyHit> Nearest(const Space& space, const Cast& cast, const BodyFilter& filter) {
    const std::optional<Strike> strike = space.CastNearest(cast, {filter.Categories, filter.Triggers});
    if (!strike) return std::nullopt;
    // The distance becomes a share of the way: a hit after 2.5 m of a 10 m cast gives 0.25.
    return BodyHit{EntityOf(*strike->Target), strike->Distance / cast.Length, Vec3(strike->Point), strike->Normal};
}

// Sums the normals and averages the positions of the points, of which there must be at least one.
BodyContact ContactOf(const Touching& touch, std::span<const TouchPoint> points) {
    BodyContact contact{EntityOf(*touch.First), EntityOf(*touch.Second), touch.Impulse};
    for (const TouchPoint& point : points) {
        contact.Normal += point.Normal;
        contact.Point += point.Position / static_cast<float>(points.size());
    }
    contact.Normal = Normalized(contact.Normal);
    if (contact.Normal == Zero) contact.Normal = points[0].Normal;  // it is jammed from both sides
    return contact;
}

}  // namespace

PhysicsWorld::PhysicsWorld() : space_(std::make_unique<Space>()) {}
PhysicsWorld::~PhysicsWorld() = default;

const PhysicsWorld& PhysicsWorld::Of(const World& world) { return EntityPhysics::Of(world); }

std::optional<BodyHit> PhysicsWorld::CastRay(const Vec3& from, const Vec3& to, const BodyFilter& filter) const {
    return Nearest(*space_, {{Exact(from)}, to - from, Distance(from, to)}, filter);
}

std::optional<BodyHit> PhysicsWorld::CastShape(const PhysicsShape& shape, const Quat& rotation, const Vec3& from,
                                               const Vec3& to, const BodyFilter& filter) const {
    // Of a shape that is not convex, the box around it.
    const PhysicsShape convex =
        shape.Parts() || shape.What() == PhysicsShape::Kind::Plane ? PhysicsShape::Of(shape.Box()) : shape;
    return Nearest(*space_, {{Exact(from), convex, rotation}, to - from, Distance(from, to), AtStart::Counts}, filter);
}

// An index can pass to a new entity once the old one is gone, so the whole entity is compared. The
// old body leaves the list before the assignment destroys it.
EntityBody& EntityPhysics::Counterpart(Entity entity) {
    std::unique_ptr<EntityBody>& body = byIndex_[entity.Index];
    if (body && body->Self == entity) return *body;
    if (body) all_.Remove(*body);  // of an entity that is gone
    body = std::make_unique<EntityBody>();
    body->Self = entity;
    body->Placed.Owner = body.get();
    body->Placed.Order = ++lastOrder_;
    all_.Add(*body);
    return *body;
}

void EntityPhysics::Take(Entity entity, const BodyRecords& records) {
    EntityBody& body = Counterpart(entity);
    // Asked before TakeMotion, which creates the body. Sleep comes at the very end because
    // TakeMotion wakes whatever is new.
    const bool entersAtRest = !body.Moving && records.Rest && records.Rest->Position == records.Place.Position &&
                              records.Velocity && *records.Velocity == BodyVelocity{};
    if (records.Velocity) TakeMotion(body, records);
    else body.Moving.reset();

    const BodyCollider* collider = records.Collider;
    if (!collider || (body.Moving && !body.Moving->GetSpace())) return body.Placed.Leave();
    body.Placed.Reports = collider->Response == CollisionResponse::RaisesContacts ? Reporting::Always : Reporting::Never;
    // The collider of a moving body is placed relative to that body, so at its origin; one without
    // a body is placed in the world.
    const RigidTransform place =
        body.Moving ? RigidTransform{} : RigidTransform{records.Place.Position, records.Place.Rotation};
    body.Placed.Set(*space_, body.Moving ? &*body.Moving : nullptr,
                    {collider->Shape, place, records.Place.Scale, collider->Filter, collider->Friction,
                     collider->Response == CollisionResponse::Trigger});
    if (entersAtRest) body.Moving->Sleep();
}

void EntityPhysics::TakeMotion(EntityBody& body, const BodyRecords& records) {
    Body& moving = body.Moving ? *body.Moving : body.Moving.emplace();
    moving.Owner = &body;
    const BodyMass& mass = records.Mass ? *records.Mass : Kinematic;
    const BodyDamping damping = records.Damping ? *records.Damping : BodyDamping{};
    // Both are read before Set and Enter change the answers.
    const bool isNew = !moving.GetSpace(), isReframed = mass.Frame != moving.Settings().Mass.Frame;
    moving.Set({mass, damping.Linear, damping.Angular, records.Gravity ? records.Gravity->Value : 1});

    const RigidTransform pose{records.Place.Position, records.Place.Rotation};
    const bool wasMoved = std::exchange(body.Pose, pose) != pose;
    if (isNew) moving.Enter(*space_, pose);
    else if (wasMoved) moving.SetPose(pose);

    const bool wasPushed = std::exchange(body.Velocity, *records.Velocity) != *records.Velocity;
    // Nothing differs from what Export or the last call left, so the body keeps the space's own
    // velocity and may go on sleeping. A new mass frame counts as a change, since the same angular
    // numbers then mean another axis.
    if (!isNew && !wasMoved && !wasPushed && !isReframed) return;
    moving.SetVelocity(body.Velocity.Linear);
    moving.SetAngularVelocity(AngularVelocityInWorld(body.Velocity, mass, Normalized(pose.Rotation)));
    moving.Wake();
}

// Drops the bodies whose flag was not raised since the last call, and lowers it on the others for
// the next. Running backwards keeps a removal from making the loop skip one. The body leaves the
// list before the erase destroys it.
void EntityPhysics::RemoveUnwanted() {
    for (int i = all_.size(); i-- > 0;) {
        EntityBody& body = all_[i];
        if (std::exchange(body.IsWanted, false)) continue;
        all_.Remove(body);
        byIndex_.erase(body.Self.Index);
    }
}

void EntityPhysics::Solve(const PhysicsStep& settings, double time, float seconds) {
    stepTime_ = time;
    stepLength_ = seconds;
    space_->SetGravity(settings.Gravity);
    // When nothing is to be simulated the space still steps, by 0 seconds, and Export and
    // RaiseEvents follow as usual.
    space_->Step(settings.Simulation == PhysicsStep::Kind::Simulated ? seconds : 0);
    solved_ = true;
}

void EntityPhysics::Export(EntityManager& entities) {
    if (!solved_) return;
    const std::span<Body* const> moved = space_->Moved();
    // An item writes to its own body alone, so the batches need no order among them. The
    // components get the same numbers afterwards, one by one, which lets the next Take see that
    // nobody else changed them.
    InBatches(moved.size(), [&](size_t i, int) {
        EntityBody& body = *static_cast<EntityBody*>(moved[i]->Owner);
        body.Pose = moved[i]->Pose();
        body.Velocity.Linear = moved[i]->Velocity();
        SetAngularVelocityInWorld(body.Velocity, moved[i]->Settings().Mass, body.Pose.Rotation, moved[i]->AngularVelocity());
    });
    for (const Body* moving : moved) {
        const EntityBody& body = *static_cast<const EntityBody*>(moving->Owner);
        auto* place = entities.TryEdit<LocalTransform>(body.Self);
        auto* velocity = entities.TryEdit<BodyVelocity>(body.Self);
        if (!place || !velocity) continue;  // a system has taken them within the step
        *place = {body.Pose.Position, body.Pose.Rotation, place->Scale};
        *velocity = body.Velocity;
    }
}

void EntityPhysics::RaiseEvents(EntityManager& entities) {
    contacts_.clear();
    std::vector<Overlap> overlaps;
    // Taking the flag uses up the touches: without another Solve the next call finds none, and the
    // overlaps listed before end with Exit.
    for (const Touching& touch : std::exchange(solved_, false) ? space_->Touches() : std::span<const Touching>()) {
        if (touch.Phase == TouchPhase::Exit) continue;
        if (!touch.IsTrigger) {
            contacts_.push_back(ContactOf(touch, space_->PointsOf(touch)));
            continue;
        }
        overlaps.emplace_back(EntityOf(*touch.First), EntityOf(*touch.Second));
        overlaps.emplace_back(EntityOf(*touch.Second), EntityOf(*touch.First));
    }
    ListTriggerEvents(entities, std::move(overlaps));
}

// The phases follow from the overlaps of two steps, since the space forgets a body that leaves without a word.
void EntityPhysics::ListTriggerEvents(EntityManager& entities, std::vector<Overlap> now) {
    using Phase = StatefulTriggerEvent::Phase;
    // Events last until the next call. A listener may have lost its buffer since; one listed twice
    // is just cleared twice.
    for (const Entity listener : listeners_)
        if (entities.Has<StatefulTriggerEvent>(listener)) entities.Buffer<StatefulTriggerEvent>(listener).Clear();
    listeners_.clear();
    const auto tell = [&](const Overlap& overlap, Phase phase) {
        if (!entities.Has<StatefulTriggerEvent>(overlap.first)) return;
        entities.Buffer<StatefulTriggerEvent>(overlap.first).Add({.Other = overlap.second, .State = phase});
        listeners_.push_back(overlap.first);
    };
    // Sorted for the binary searches, here and in the next call, when this list is the old one. If
    // A overlapped B and C before, and C and D now, it gets Exit for B, Stay for C and Enter for
    // D.
    std::ranges::sort(now);
    for (const Overlap& overlap : overlaps_)
        if (!std::ranges::binary_search(now, overlap)) tell(overlap, Phase::Exit);
    for (const Overlap& overlap : now)
        tell(overlap, std::ranges::binary_search(overlaps_, overlap) ? Phase::Stay : Phase::Enter);
    overlaps_ = std::move(now);
}

}  // namespace engine
