// One step of a space, from top to bottom.
#include "engine/physics/space/BallJoint.h"
#include "engine/physics/space/SpaceInside.h"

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
    const float forStack = std::max(std::sqrt(most / least), bodies.size() > 2 ? 2.0f : 1.0f);
    return static_cast<int>(std::min(std::max(forStack, areLinked ? 4 + speed / 2 : 0), 12.0f));
}

template <typename T>
std::span<T* const> Within(const std::vector<T*>& all, const Island::Range& range) {
    return std::span(all).subspan(range.Begin, range.End - range.Begin);
}

btContactSolverInfo SolverSettings(double seconds, double deepest, bool areLinked) {
    btContactSolverInfo settings;
    settings.m_timeStep = seconds;
    settings.m_solverMode = SOLVER_USE_WARMSTARTING | SOLVER_USE_2_FRICTION_DIRECTIONS;
    settings.m_warmstartingFactor = 1;
    settings.m_numIterations = areLinked ? 12 : 10;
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
        for (int i = 0; i < patch.Points->getNumContacts(); ++i) visit(patch.Points->getContactPoint(i));
}

double DeepestOf(std::span<Pair* const> pairs) {
    double deepest = 0;
    for (const Pair* pair : pairs)
        ForPoints(*pair, [&](const btManifoldPoint& point) { deepest = std::max(deepest, -point.getDistance()); });
    return deepest;
}

// Unlike btRigidBody::setCenterOfMassTransform, it leaves the interpolation transform, which holds the start of the step.
void Integrate(btRigidBody& rigid, double seconds) {
    btTransform next;
    rigid.predictIntegratedTransform(seconds, next);
    rigid.setWorldTransform(next);
    rigid.updateInertiaTensor();
}

// Where a contact point is after its body has moved for so long. On a round piece it does not turn along, but stays on the
// side that faces `outwards`.
btVector3 FollowBody(btVector3& local, const btCollisionObject& body, const btVector3& outwards, double radius,
                     double seconds) {
    btVector3 point = body.getWorldTransform() * local;
    if (radius == 0) return point;
    const btVector3 turn = btRigidBody::upcast(&body)->getAngularVelocity() * seconds;
    point += (outwards - (outwards + turn.cross(outwards)).normalized()) * radius;
    local = body.getWorldTransform().invXform(point);
    return point;
}

// Unlike btPersistentManifold::refreshContactPoints, it keeps the points that lie apart.
void FollowBodies(const Patch& patch, double seconds) {
    btPersistentManifold& manifold = *patch.Points;
    for (int i = 0; i < manifold.getNumContacts(); ++i) {
        btManifoldPoint& point = manifold.getContactPoint(i);
        const btVector3& normal = point.m_normalWorldOnB;
        point.m_positionWorldOnA = FollowBody(point.m_localPointA, *manifold.getBody0(), -normal, patch.Radii[0], seconds);
        point.m_positionWorldOnB = FollowBody(point.m_localPointB, *manifold.getBody1(), normal, patch.Radii[1], seconds);
        point.m_distance1 = (point.m_positionWorldOnA - point.m_positionWorldOnB).dot(normal);
    }
}

}  // namespace

void SpaceInside::Step(float seconds) {
    IslandBodies.clear();
    Touches.clear();
    TouchPoints.clear();
    if (!(seconds > 0)) return;
    ++StepNumber;
    Seconds = seconds;

    for (const Suspension* suspension : Suspensions)
        if (suspension->StandsOnMover()) suspension->body_->Wake();
    for (int i = Awake.size(); i-- > 0;) Prepare(Awake[i]);  // backwards, since some fall asleep
    for (Suspension* suspension : Suspensions)
        if (suspension->body_->IsAwake()) suspension->Update(seconds);
    FindPairs();
    InBatches(Near, [this](Pair* pair, int) { Collide(*pair); });
    BuildIslands();
    SolveIslands();
    RefitMoved();
    InBatches(Near, [this](Pair* pair, int) { NoticeCrossing(*pair); });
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
    thread_local Solver solver;
    thread_local std::vector<btCollisionObject*> rigids;
    thread_local std::vector<btPersistentManifold*> manifolds;
    thread_local std::vector<BallJoint*> joints;
    rigids.clear(), manifolds.clear(), joints.clear();

    const auto bodies = Within(IslandBodies, island.Bodies);
    const auto pairs = Within(IslandPairs, island.Pairs);
    const auto links = Within(IslandLinks, island.Links);
    for (const Link* link : links) joints.push_back(link->joint_.get());
    const int substeps = SubstepsFor(bodies, !links.empty());
    for (const Body* body : bodies) {
        rigids.push_back(body->rigid_.get());
        body->rigid_->setInterpolationWorldTransform(body->rigid_->getWorldTransform());
    }
    for (Pair* pair : pairs) {
        for (const Patch& patch : pair->Patches) manifolds.push_back(patch.Points.get());
        const double share = static_cast<double>(std::exchange(pair->Substeps, substeps)) / substeps;
        ForPoints(*pair, [&](btManifoldPoint& point) { point.m_appliedImpulse *= share; });
        pair->Impulse = 0;
    }

    const double seconds = Seconds / substeps;
    double deepestOfAll = 0;
    for (int substep = 0; substep < substeps; ++substep) {
        if (substep > 0) {
            for (const Pair* pair : pairs)
                for (const Patch& patch : pair->Patches) FollowBodies(patch, seconds);
        }
        const double deepest = DeepestOf(pairs);
        deepestOfAll = std::max(deepestOfAll, deepest);
        solver.Solve(rigids, manifolds, joints, SolverSettings(seconds, deepest, !links.empty()));
        for (Pair* pair : pairs)
            ForPoints(*pair, [&](const btManifoldPoint& point) { pair->Impulse += point.m_appliedImpulse; });
        for (const Body* body : bodies) Integrate(*body->rigid_, seconds);
    }
    for (Link* link : links) link->Project();
    for (Body* body : bodies) Finish(*body, deepestOfAll);
}

void SpaceInside::Finish(Body& body, double deepest) const {
    body.rigid_->clearForces();
    if (const std::optional<RigidTransform> target = std::exchange(body.target_, std::nullopt))
        body.rigid_->setCenterOfMassTransform(ToInside(*target) * ToBullet(body.settings_.Mass.Frame));
    if (!body.IsDynamic()) return;
    for (const Fixture* fixture : body.fixtures_)
        if (!fixture->settings_.IsTrigger) KeepBeforeWalls(*fixture, deepest);
}

// Contacts were looked for along the way that a body had before the solver, which may have thrown it elsewhere, or let it spin
// into a wall and then pushed it out on the far side. So whatever happened, the middle of a piece never crosses the surface of
// what stands still.
void SpaceInside::KeepBeforeWalls(const Fixture& fixture, double deepest) const {
    btRigidBody& rigid = *fixture.body_->rigid_;
    const auto stands = [&](const Fixture& other) { return StandsBefore(fixture, other); };
    const btTransform end = rigid.getWorldTransform();
    ShapeOf(fixture).ForPiecesWithin(Volume::FromCR(end.getOrigin(), Vast), [&](int, const Piece& piece) {
        const btVector3 middle = end.invXform(piece.Place.getOrigin()), from = StartOf(*fixture.body_) * middle;
        const btVector3 way = rigid.getWorldTransform() * middle - from;
        const double length = way.length();
        if (length + deepest < piece.InnerRadius() / 2) return;
        const Cast ray{{ExactFromBullet(from + Origin)}, FromBullet(way), static_cast<float>(length + RestingDepth)};
        const auto hit = fixture.space_->CastNearest(ray, {fixture.settings_.Filter, /*Triggers=*/false, stands});
        if (!hit) return;
        const double allowed = std::max(0.0, hit->Distance - std::max(piece.InnerRadius(), RestingDepth));
        const btVector3 normal = ToBullet(hit->Normal) * rigid.getLinearFactor();
        // Also a little away from the surface: a ray that grazes it would start on it next time, and skip it.
        rigid.translate(way * (std::min(allowed / length, 1.0) - 1) + normal * (RestingDepth / 2));
        rigid.setLinearVelocity(rigid.getLinearVelocity() - normal * std::min(0.0, rigid.getLinearVelocity().dot(normal)));
    });
}

void SpaceInside::RefitMoved() {
    for (const Body* body : IslandBodies) {
        for (Fixture* fixture : body->fixtures_)
            if (fixture->sought_ != StepNumber) Seekers.push_back(fixture);
    }
    InBatches(Seekers, [this](Fixture* fixture, int) {
        if (fixture->body_) fixture->bounds_ = FromBullet(Swept(ShapeOf(*fixture).Bounds(), AllAxes(0), Skin));
    });
    for (Fixture* fixture : Seekers) FitLeaf(*fixture);
}

void SpaceInside::LetSleep(const Island& island) {
    const auto bodies = Within(IslandBodies, island.Bodies);
    const bool touches = island.Pairs.End > island.Pairs.Begin, isLinked = island.Links.End > island.Links.Begin;
    // What nothing holds may drift ever so slowly. A ragdoll on the ground would go on sagging for seconds.
    const double share = touches && isLinked ? 3 : touches || isLinked || bodies[0]->suspension_ ? 1 : 1e-3;
    float stillFor = StillSeconds;
    for (Body* body : bodies) {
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
