// One step of a space, from top to bottom.
#include "engine/physics/space/SpaceInside.h"

#include <BulletDynamics/ConstraintSolver/btGeneric6DofSpring2Constraint.h>
#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>
#include <LinearMath/btTransformUtil.h>

namespace engine::physics {

namespace {

// An island falls asleep when all its bodies were slower than this for so long.
constexpr double StillSpeed = 0.03, StillAngularSpeed = 0.1;
constexpr float StillSeconds = 0.5f;
// Bodies rest this far inside each other, where detectors find them.
constexpr double RestingDepth = 0.001;

// Small steps hold chains and stacks together far better than many iterations do. A chain needs the more, the harder it may
// hit something; a stack, the more its masses differ.
int SubstepsFor(std::span<Body* const> bodies, bool areLinked) {
    float speed = 0, least = std::numeric_limits<float>::max(), most = 0;
    for (const Body* body : bodies) {
        speed = std::max(speed, Length(body->Velocity()));
        if (!body->IsDynamic()) continue;
        least = std::min(least, body->Settings().Mass.InverseMass);
        most = std::max(most, body->Settings().Mass.InverseMass);
    }
    if (areLinked) return static_cast<int>(std::min(6 + 4 * speed, 40.0f));
    return static_cast<int>(std::clamp(std::sqrt(most / least), bodies.size() > 2 ? 2.0f : 1.0f, 12.0f));
}

template <typename T>
std::span<T* const> Within(const std::vector<T*>& all, const Island::Range& range) {
    return std::span(all).subspan(range.Begin, range.End - range.Begin);
}

btContactSolverInfo SolverSettings(double seconds, double deepest) {
    btContactSolverInfo settings;
    settings.m_timeStep = seconds;
    settings.m_solverMode = SOLVER_USE_WARMSTARTING | SOLVER_USE_2_FRICTION_DIRECTIONS;
    settings.m_warmstartingFactor = 1;
    settings.m_erp = 0.8;  // of joints
    settings.m_leastSquaresResidualThreshold = 1e-10;
    settings.m_linearSlop = RestingDepth;
    // Split impulses push out without giving speed. They double the solver's work, and count in a global that all cores
    // would fight over, so they are only used where something has really sunk in.
    settings.m_splitImpulse = deepest > 2 * RestingDepth;
    settings.m_splitImpulsePenetrationThreshold = 0;
    if (!settings.m_splitImpulse) settings.m_erp2 = 0;
    return settings;
}

template <typename Visit>
void ForPoints(const Pair& pair, const Visit& visit) {
    for (const Patch& patch : pair.Patches)
        for (int i = 0; i < patch.Points->getNumContacts(); ++i) visit(patch.Points->getContactPoint(i), *patch.Points);
}

// Unlike btPersistentManifold::refreshContactPoints, it keeps the points that lie apart.
void FollowBodies(btManifoldPoint& point, const btPersistentManifold& manifold) {
    point.m_positionWorldOnA = manifold.getBody0()->getWorldTransform() * point.m_localPointA;
    point.m_positionWorldOnB = manifold.getBody1()->getWorldTransform() * point.m_localPointB;
    point.m_distance1 = (point.m_positionWorldOnA - point.m_positionWorldOnB).dot(point.m_normalWorldOnB);
}

}  // namespace

void SpaceInside::Step(float seconds) {
    IslandBodies.clear();
    Touches.clear();
    TouchPoints.clear();
    if (!(seconds > 0)) return;
    ++StepNumber;
    Seconds = seconds;

    for (int i = Awake.size(); i-- > 0;) Prepare(Awake[i]);  // backwards, since some fall asleep
    for (Suspension* suspension : Suspensions)
        if (suspension->body_->IsAwake()) suspension->Update(seconds);
    FindPairs();
    InBatches(Near, [this](Pair* pair, int) { Collide(*pair); });
    BuildIslands();
    SolveIslands();
    RefitMoved();
    ReportTouches();
    for (const Island& island : Islands) LetSleep(island);
}

void SpaceInside::Prepare(Body& body) {
    btRigidBody& rigid = *body.rigid_;
    const BodySettings& settings = body.settings_;
    btVector3 linear = rigid.getLinearVelocity(), angular = rigid.getAngularVelocity();
    if (body.IsDynamic()) {
        linear *= rigid.getLinearFactor() / (1 + std::max(0.0f, settings.LinearDamping) * Seconds);
        angular *= rigid.getAngularFactor() / (1 + std::max(0.0f, settings.AngularDamping) * Seconds);
        // Bullet turns nothing further than this in one step.
        const double turn = angular.length() * Seconds;
        if (turn > ANGULAR_MOTION_THRESHOLD) angular *= ANGULAR_MOTION_THRESHOLD / turn;
        ApplyGravity(body);
    } else {
        if (body.hadTarget_) linear = angular = AllAxes(0);
        body.hadTarget_ = body.target_.has_value();
        if (body.target_) {
            const btTransform target = ToInside(*body.target_) * ToBullet(settings.Mass.Frame);
            btTransformUtil::calculateVelocity(rigid.getWorldTransform(), target, Seconds, linear, angular);
            // It may have taken the long way round.
            const double turn = angular.length() * Seconds;
            if (turn > SIMD_PI) angular *= (turn - SIMD_2_PI) / turn;
        }
        if (!body.target_ && linear.isZero() && angular.isZero()) return body.Sleep();
        rigid.setCollisionFlags(btCollisionObject::CF_KINEMATIC_OBJECT);
    }
    rigid.setLinearVelocity(linear);
    rigid.setAngularVelocity(angular);
}

void SpaceInside::ApplyGravity(Body& body) const {
    body.rigid_->applyCentralForce(Gravity * (body.settings_.GravityFactor * body.rigid_->getMass()));
}

void SpaceInside::WakeInStep(Body* body) const {
    if (!body || !body->IsDynamic() || body->IsAwake()) return;
    body->Wake();
    ApplyGravity(*body);
}

void SpaceInside::BuildIslands() {
    for (Pair* pair : Parted) {
        if (!pair->Patches.empty())
            for (const Fixture* side : pair->Sides) WakeInStep(side->body_);
        pair->Patches.clear();
        pair->Overlaps = false;
        pair->Impulse = 0;
    }
    for (const Pair* pair : Near) {
        // Something came to a sleeper, or was put there. One that was only told to sleep where it lies may do so.
        const auto intrudes = [&](const Fixture* side) {
            return side->sought_ == StepNumber && !(side->body_ && side->body_->IsDynamic());
        };
        if (pair->Patches.empty() || std::ranges::none_of(pair->Sides, intrudes)) continue;
        for (const Fixture* side : pair->Sides) WakeInStep(side->body_);
    }

    Islands.clear();
    IslandPairs.clear();
    IslandLinks.clear();
    for (int i = 0; i < Awake.size(); ++i)
        if (Awake[i].solved_ != StepNumber) GrowIsland(Awake[i]);
}

// Breadth first through contacts and links. Sleepers that it reaches wake up; their contacts still hold, since they lay still.
void SpaceInside::GrowIsland(Body& seed) {
    const auto sizeOf = [](const auto& list) { return static_cast<int>(list.size()); };
    Island island{{sizeOf(IslandBodies)}, {sizeOf(IslandPairs)}, {sizeOf(IslandLinks)}};
    const auto join = [&](Body* body) {
        if (!body || body->solved_ == StepNumber || (!body->IsDynamic() && !body->IsAwake())) return;
        WakeInStep(body);
        body->solved_ = StepNumber;
        IslandBodies.push_back(body);
    };
    join(&seed);
    for (int i = island.Bodies.Begin; i < sizeOf(IslandBodies); ++i) {
        const Body& body = *IslandBodies[i];
        for (const Fixture* fixture : body.fixtures_) {
            for (Pair* pair : fixture->pairs_) {
                if (pair->Patches.empty() || std::exchange(pair->Solved, StepNumber) == StepNumber) continue;
                IslandPairs.push_back(pair);
                join(pair->Other(*fixture).body_);
            }
        }
        for (Link* link : body.links_) {
            Body* other = link->Other(body);
            const bool moves = body.IsDynamic() || (other && other->IsDynamic());
            if (!moves || std::exchange(link->solved_, StepNumber) == StepNumber) continue;
            IslandLinks.push_back(link);
            join(other);
        }
    }
    island.Bodies.End = sizeOf(IslandBodies);
    island.Pairs.End = sizeOf(IslandPairs);
    island.Links.End = sizeOf(IslandLinks);
    Islands.push_back(island);
}

void SpaceInside::SolveIslands() const {
    // Islands differ much in size, so there are several parts for each thread.
    const size_t parts = std::min({Islands.size(), IslandBodies.size() / 8 + 1, size_t{64}});
    const auto solve = [&](int part) {
        for (size_t i = Islands.size() * part / parts; i < Islands.size() * (part + 1) / parts; ++i) Solve(Islands[i]);
    };
    if (parts == 1) solve(0);
    else if (parts > 1) Workers::Shared().Run(static_cast<int>(parts), solve);
}

// Writes only what belongs to the island, so several can be solved at once.
void SpaceInside::Solve(const Island& island) const {
    thread_local btSequentialImpulseConstraintSolver solver;
    thread_local std::vector<btCollisionObject*> rigids;
    thread_local std::vector<btPersistentManifold*> manifolds;
    thread_local std::vector<btTypedConstraint*> constraints;
    rigids.clear(), manifolds.clear(), constraints.clear();

    const auto bodies = Within(IslandBodies, island.Bodies);
    const auto pairs = Within(IslandPairs, island.Pairs);
    for (const Link* link : Within(IslandLinks, island.Links)) constraints.push_back(link->constraint_.get());
    const int substeps = SubstepsFor(bodies, !constraints.empty());
    for (const Body* body : bodies) rigids.push_back(body->rigid_.get());
    for (Pair* pair : pairs) {
        for (const Patch& patch : pair->Patches) manifolds.push_back(patch.Points.get());
        const double share = static_cast<double>(std::exchange(pair->Substeps, substeps)) / substeps;
        ForPoints(*pair, [&](btManifoldPoint& point, const auto&) { point.m_appliedImpulse *= share; });
        pair->Impulse = 0;
    }

    for (int substep = 0; substep < substeps; ++substep) {
        double deepest = 0;
        for (const Pair* pair : pairs) {
            if (substep > 0) ForPoints(*pair, FollowBodies);
            ForPoints(*pair,
                      [&](const btManifoldPoint& point, const auto&) { deepest = std::max(deepest, -point.getDistance()); });
        }
        const btContactSolverInfo settings = SolverSettings(Seconds / substeps, deepest);
        solver.solveGroup(rigids.data(), static_cast<int>(rigids.size()), manifolds.data(), static_cast<int>(manifolds.size()),
                          constraints.data(), static_cast<int>(constraints.size()), settings, nullptr, nullptr);
        for (Pair* pair : pairs)
            ForPoints(*pair, [&](const btManifoldPoint& point, const auto&) { pair->Impulse += point.m_appliedImpulse; });
        for (Body* body : bodies) Integrate(*body, settings.m_timeStep);
    }
    for (Body* body : bodies) {
        body->rigid_->clearForces();
        if (body->target_)
            body->rigid_->setCenterOfMassTransform(ToInside(*body->target_) * ToBullet(body->settings_.Mass.Frame));
        body->target_.reset();
    }
}

void SpaceInside::Integrate(Body& body, double seconds) const {
    btRigidBody& rigid = *body.rigid_;
    double share = 1;
    if (body.IsDynamic())
        for (const Fixture* fixture : body.fixtures_) share = std::min(share, FreeShare(*fixture, seconds));
    btTransform next;
    btTransformUtil::integrateTransform(rigid.getWorldTransform(), rigid.getLinearVelocity() * share,
                                        rigid.getAngularVelocity(), seconds, next);
    rigid.setCenterOfMassTransform(next);
}

// Contacts were looked for along the way that a body had before the solver, which may have thrown it elsewhere. So a fast one
// goes only as far as the middles of its pieces stay clear of what stands still.
double SpaceInside::FreeShare(const Fixture& fixture, double seconds) const {
    const btRigidBody& rigid = *fixture.body_->rigid_;
    const double speed = rigid.getLinearVelocity().length(), length = speed * seconds;
    if (fixture.settings_.IsTrigger || speed * Seconds < Skin / 2) return 1;
    const auto stands = [&](const Fixture& other) {
        return (!other.body_ || (!other.body_->IsDynamic() && !other.body_->IsAwake())) && MayTouch(fixture, other);
    };
    double share = 1;
    ShapeOf(fixture).ForPiecesWithin(Volume::FromCR(rigid.getCenterOfMassPosition(), Vast), [&](int, const Piece& piece) {
        const double radius = piece.InnerRadius() / 2;
        if (speed * Seconds < radius) return;
        const Probe middle{ExactFromBullet(piece.Place.getOrigin() + Origin),
                           PhysicsShape::Sphere(static_cast<float>(radius) - Clearance)};
        const Cast cast{middle, FromBullet(rigid.getLinearVelocity()), static_cast<float>(length), AtStart::Slides};
        if (const auto hit = fixture.space_->CastNearest(cast, {fixture.settings_.Filter, /*Triggers=*/false, stands}))
            share = std::min(share, hit->Distance / length);
    });
    return share;
}

void SpaceInside::RefitMoved() {
    for (const Body* body : IslandBodies)
        for (Fixture* fixture : body->fixtures_)
            if (fixture->sought_ != StepNumber) Seekers.push_back(fixture);
    InBatches(Seekers, [this](Fixture* fixture, int) {
        if (fixture->body_) fixture->bounds_ = FromBullet(Swept(ShapeOf(*fixture).Bounds(), AllAxes(0), Skin));
    });
    for (Fixture* fixture : Seekers) FitLeaf(*fixture);
}

void SpaceInside::LetSleep(const Island& island) {
    const auto bodies = Within(IslandBodies, island.Bodies);
    // What nothing holds may drift ever so slowly.
    const bool isHeld = island.Pairs.End > island.Pairs.Begin || island.Links.End > island.Links.Begin;
    float stillFor = StillSeconds;
    for (Body* body : bodies) {
        const double share = isHeld || body->suspension_ ? 1 : 1e-3;
        const bool still = body->IsDynamic() && body->rigid_->getLinearVelocity().length() < StillSpeed * share &&
                           body->rigid_->getAngularVelocity().length() < StillAngularSpeed * share;
        body->stillSeconds_ = still ? body->stillSeconds_ + static_cast<float>(Seconds) : 0;
        stillFor = std::min(stillFor, body->stillSeconds_);
    }
    if (stillFor < StillSeconds) return;
    for (Body* body : bodies) body->Sleep();
    for (Pair* pair : Within(IslandPairs, island.Pairs)) pair->RelativeVelocity = Zero;
}

}  // namespace engine::physics
