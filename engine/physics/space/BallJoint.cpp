#include "engine/physics/space/BallJoint.h"

#include <algorithm>
#include <utility>

namespace engine::physics {

namespace {

// Baumgarte stabilisation: the share of an error that one solve mends, and how fast at most.
constexpr double MendedShare = 0.1, MostMendingSpeed = 5, MostMendingSpin = 10;
// Of the last impulses, which a solve starts from. With all of them, a chain under a heavy load shakes itself up.
constexpr double WarmShare = 0.95;
// Projection lets an anchor open a little. It leaves great errors to the solver: a body that was put far from where it belongs
// swings back instead of jumping. Metres, metres and radians.
constexpr double AllowedOpening = 0.005, MostPulledBack = 0.5, MostTurnedBack = 0.3;

btMatrix3x3 CrossMatrix(const btVector3& v) { return {0, -v.z(), v.y(), v.z(), 0, -v.x(), -v.y(), v.x(), 0}; }

// Frozen axes leave a matrix without an inverse. A trace of softness gives it one.
btMatrix3x3 SoftInverse(btMatrix3x3 matrix) {
    const double softness = 1e-9 * (matrix[0][0] + matrix[1][1] + matrix[2][2]) + 1e-30;
    for (int i = 0; i < 3; ++i) matrix[i][i] += softness;
    return matrix.inverse();
}

inline btVector3 NoLongerThan(const btVector3& v, double most) {
    return v.length2() > most * most ? v * (most / v.length()) : v;
}

// How fast an angle may go towards a limit that is `room` away. Beyond it, it has to come back.
double RateWithin(double room, double seconds) {
    return room >= 0 ? room / seconds : std::max(room * MendedShare / seconds, -MostMendingSpin);
}

}  // namespace

BallJoint::BallJoint(btRigidBody& first, btRigidBody& second, const Vec3& lowest, const Vec3& highest, double friction)
    : first_{first}, second_{second}, friction_(std::max(0.0, friction)) {
    // The angles have their poles at a quarter turn about y.
    const btVector3 most(SIMD_PI - 0.01, SIMD_HALF_PI - 0.1, SIMD_PI - 0.01);
    for (int axis = 0; axis < 3; ++axis) {
        limits_[axis].Lowest = std::clamp<double>(lowest[axis], -most[axis], most[axis]);
        limits_[axis].Highest = std::clamp<double>(highest[axis], limits_[axis].Lowest, most[axis]);
    }
}

void BallJoint::SetFrames(const btTransform& inFirst, const btTransform& inSecond) {
    first_.Frame = inFirst;
    second_.Frame = inSecond;
}

inline btVector3 BallJoint::Side::Spin() const {
    return Solved->m_angularVelocity + Solved->m_externalTorqueImpulse + Solved->m_deltaAngularVelocity;
}

inline btVector3 BallJoint::Side::AnchorVelocity() const {
    return Solved->m_linearVelocity + Solved->m_externalForceImpulse + Solved->m_deltaLinearVelocity + Spin().cross(Arm);
}

btMatrix3x3 BallJoint::Side::Begin(btSolverBody& solved) {
    Solved = &solved;
    Arm = Rigid.getWorldTransform().getBasis() * Frame.getOrigin();
    const btVector3& freedom = Rigid.getAngularFactor();
    InverseInertia = Rigid.getInvInertiaTensorWorld().scaled(freedom).transpose().scaled(freedom);
    const btMatrix3x3 cross = CrossMatrix(Arm);
    return btMatrix3x3::getIdentity().scaled(solved.m_invMass) + (cross * InverseInertia).timesTranspose(cross);
}

btVector3 BallJoint::Opening() const {
    return first_.Rigid.getWorldTransform() * first_.Frame.getOrigin() -
           second_.Rigid.getWorldTransform() * second_.Frame.getOrigin();
}

// Each angle is taken the short way round from the middle of its range.
btVector3 BallJoint::AnglesOf(const btMatrix3x3& turn) const {
    btVector3 angles(std::atan2(-turn[1][2], turn[2][2]), btAsin(turn[0][2]), std::atan2(-turn[0][1], turn[0][0]));
    for (int axis = 0; axis < 3; ++axis) {
        const double fromMiddle = angles[axis] - (limits_[axis].Lowest + limits_[axis].Highest) / 2;
        if (std::abs(fromMiddle) > SIMD_PI) angles[axis] -= std::copysign(SIMD_2_PI, fromMiddle);
    }
    return angles;
}

void BallJoint::Begin(btSolverBody& first, btSolverBody& second, double seconds) {
    anchorMass_ = SoftInverse(first_.Begin(first) + second_.Begin(second));
    turnMass_ = SoftInverse(first_.InverseInertia + second_.InverseInertia);
    closingVelocity_ = NoLongerThan(Opening() * (-MendedShare / seconds), MostMendingSpeed);
    BeginLimits(seconds);

    const double kept = WarmShare * seconds / std::exchange(seconds_, seconds);
    Push(anchorImpulse_ *= kept);
    btVector3 twist = frictionImpulse_ *= kept;
    for (Limit& limit : limits_) twist += limit.Axis * (limit.Impulse *= kept);
    Twist(twist);
}

void BallJoint::BeginLimits(double seconds) {
    const btMatrix3x3 own = first_.Rigid.getWorldTransform().getBasis() * first_.Frame.getBasis();
    const btMatrix3x3 other = second_.Rigid.getWorldTransform().getBasis() * second_.Frame.getBasis();
    const btVector3 angles = AnglesOf(other.transposeTimes(own));
    // The three turns are about x, y and z. Their rates are read along the dual basis of those.
    const btVector3 x = other.getColumn(0), z = own.getColumn(2), y = z.cross(x).safeNormalize();
    const double volume = std::max(x.dot(y.cross(z)), 0.05);
    const btVector3 axes[] = {y.cross(z) / volume, y, x.cross(y) / volume};
    const btMatrix3x3 inverseInertia = first_.InverseInertia + second_.InverseInertia;
    for (int i = 0; i < 3; ++i) {
        Limit& limit = limits_[i];
        const double ease = axes[i].dot(inverseInertia * axes[i]);
        limit.Axis = axes[i];
        limit.Mass = ease > 1e-20 ? 1 / ease : 0;
        limit.LeastRate = -RateWithin(angles[i] - limit.Lowest, seconds);
        limit.MostRate = RateWithin(limit.Highest - angles[i], seconds);
    }
}

double BallJoint::Iterate() {
    const btVector3 spinBefore = first_.Spin() - second_.Spin();
    const btVector3 friction = NoLongerThan(frictionImpulse_ - turnMass_ * spinBefore, friction_ * seconds_);
    Twist(friction - std::exchange(frictionImpulse_, friction));

    const btVector3 missing = closingVelocity_ - (first_.AnchorVelocity() - second_.AnchorVelocity());
    const btVector3 impulse = anchorMass_ * missing;
    anchorImpulse_ += impulse;
    Push(impulse);

    for (Limit& limit : limits_) {
        const double rate = (first_.Spin() - second_.Spin()).dot(limit.Axis);
        // At most one of the two stops presses.
        const double total = std::max(0.0, limit.Impulse + (limit.LeastRate - rate) * limit.Mass) +
                             std::min(0.0, limit.Impulse + (limit.MostRate - rate) * limit.Mass);
        if (total != limit.Impulse) Twist(limit.Axis * (total - std::exchange(limit.Impulse, total)));
    }
    return std::max(missing.length2(), spinBefore.distance2(first_.Spin() - second_.Spin()));
}

inline void BallJoint::Push(const btVector3& impulse) {
    first_.Solved->m_deltaLinearVelocity += impulse * first_.Solved->m_invMass;
    first_.Solved->m_deltaAngularVelocity += first_.InverseInertia * first_.Arm.cross(impulse);
    second_.Solved->m_deltaLinearVelocity -= impulse * second_.Solved->m_invMass;
    second_.Solved->m_deltaAngularVelocity -= second_.InverseInertia * second_.Arm.cross(impulse);
}

inline void BallJoint::Twist(const btVector3& impulse) {
    first_.Solved->m_deltaAngularVelocity += first_.InverseInertia * impulse;
    second_.Solved->m_deltaAngularVelocity -= second_.InverseInertia * impulse;
}

void BallJoint::Project() {
    btRigidBody& rigid = first_.Rigid;
    if (rigid.getInvMass() == 0) return;
    if (rigid.getAngularFactor() == AllAxes(1)) TurnIntoLimits();
    const btVector3 beyond = Opening() - NoLongerThan(Opening(), AllowedOpening);
    if (beyond.length() < MostPulledBack) rigid.translate(-beyond * rigid.getLinearFactor());
}

void BallJoint::TurnIntoLimits() {
    btRigidBody& rigid = first_.Rigid;
    const btMatrix3x3 other = second_.Rigid.getWorldTransform().getBasis() * second_.Frame.getBasis();
    const btVector3 angles = AnglesOf(other.transposeTimes(rigid.getWorldTransform().getBasis() * first_.Frame.getBasis()));
    btVector3 allowed = angles;
    for (int axis = 0; axis < 3; ++axis) allowed[axis] = std::clamp(angles[axis], limits_[axis].Lowest, limits_[axis].Highest);
    if (allowed == angles || allowed.distance(angles) > MostTurnedBack) return;
    const btMatrix3x3 turn(btQuaternion({1, 0, 0}, allowed.x()) * btQuaternion({0, 1, 0}, allowed.y()) *
                           btQuaternion({0, 0, 1}, allowed.z()));
    rigid.getWorldTransform().setBasis((other * turn).timesTranspose(first_.Frame.getBasis()));
    rigid.updateInertiaTensor();
}

void Solver::Solve(std::span<btCollisionObject*> bodies, std::span<btPersistentManifold*> manifolds,
                   std::span<BallJoint* const> joints, const btContactSolverInfo& settings) {
    joints_ = joints;
    solveGroup(bodies.data(), static_cast<int>(bodies.size()), manifolds.data(), static_cast<int>(manifolds.size()), nullptr, 0,
               settings, nullptr, nullptr);
}

void Solver::convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& settings) {
    btSequentialImpulseConstraintSolver::convertContacts(manifolds, count, settings);
    const auto indexOf = [&](const BallJoint::Side& side) { return getOrInitSolverBody(side.Rigid, settings.m_timeStep); };
    // The ground enters the pool with its first use, which may move the pool.
    for (const BallJoint* joint : joints_) indexOf(joint->first_), indexOf(joint->second_);
    for (BallJoint* joint : joints_) {
        joint->Begin(m_tmpSolverBodyPool[indexOf(joint->first_)], m_tmpSolverBodyPool[indexOf(joint->second_)],
                     settings.m_timeStep);
    }
}

btScalar Solver::solveSingleIteration(int iteration, btCollisionObject** bodies, int bodyCount,
                                      btPersistentManifold** manifolds, int manifoldCount, btTypedConstraint** constraints,
                                      int constraintCount, const btContactSolverInfo& settings, btIDebugDraw* drawer) {
    double residual = 0;
    // There and back again, so that a blow travels along a chain in both directions.
    for (size_t i = 0; i < joints_.size(); ++i)
        residual = std::max(residual, joints_[iteration % 2 ? joints_.size() - 1 - i : i]->Iterate());
    return std::max(
        residual, btSequentialImpulseConstraintSolver::solveSingleIteration(
                      iteration, bodies, bodyCount, manifolds, manifoldCount, constraints, constraintCount, settings, drawer));
}

}  // namespace engine::physics
