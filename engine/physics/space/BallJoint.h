#pragma once

#include "engine/physics/shapes/BulletMaths.h"

#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>

#include <span>

namespace engine::physics {

// What a Link is to the solver. Bullet's own joints take twelve rows each and start every solve from nothing, so a ragdoll
// needed up to 40 small steps to hold together. This one solves its anchor as one block, and is warm started.
class BallJoint {
public:
    // The limits are Euler angles in radians: a turn about x, times one about y, times one about z.
    BallJoint(btRigidBody& first, btRigidBody& second, const Vec3& lowest, const Vec3& highest, double friction);
    void SetFrames(const btTransform& inFirst, const btTransform& inSecond);  // from the centres of mass

    // Moves the first body back by what the solver has left of an error. Velocities stay.
    void Project();

private:
    friend class Solver;
    struct Side {
        btRigidBody& Rigid;
        btTransform Frame = btTransform::getIdentity();
        // Of the solve that runs.
        btSolverBody* Solved = nullptr;
        btVector3 Arm{0, 0, 0};
        btMatrix3x3 InverseInertia = btMatrix3x3::getIdentity();

        btVector3 Spin() const;
        btVector3 AnchorVelocity() const;
        btMatrix3x3 Begin(btSolverBody& solved);  // gives the anchor's change of velocity for each impulse there
    };
    struct Limit {
        double Lowest = 0, Highest = 0;
        double Impulse = 0;
        // Of the solve that runs. The angle changes by the bodies' relative spin along the axis.
        btVector3 Axis{0, 0, 0};
        double Mass = 0, LeastRate = 0, MostRate = 0;
    };

    btVector3 Opening() const;
    void TurnIntoLimits();
    btVector3 AnglesOf(const btMatrix3x3& turn) const;
    void Begin(btSolverBody& first, btSolverBody& second, double seconds);
    void BeginLimits(double seconds);
    double Iterate();  // gives the square of the greatest velocity that it had to mend
    void Push(const btVector3& impulse);
    void Twist(const btVector3& impulse);

    Side first_, second_;
    Limit limits_[3];
    double friction_;  // N m
    double seconds_ = 1;
    btVector3 anchorImpulse_{0, 0, 0}, frictionImpulse_{0, 0, 0};
    btMatrix3x3 anchorMass_, turnMass_;
    btVector3 closingVelocity_{0, 0, 0};
};

// Bullet's solver of contacts, with the joints taking their turn in each of its iterations.
class Solver final : private btSequentialImpulseConstraintSolver {
public:
    void Solve(std::span<btCollisionObject*> bodies, std::span<btPersistentManifold*> manifolds,
               std::span<BallJoint* const> joints, const btContactSolverInfo& settings);

private:
    void convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& settings) override;
    btScalar solveSingleIteration(int iteration, btCollisionObject** bodies, int bodyCount, btPersistentManifold** manifolds,
                                  int manifoldCount, btTypedConstraint** constraints, int constraintCount,
                                  const btContactSolverInfo& settings, btIDebugDraw* drawer) override;

    std::span<BallJoint* const> joints_;
};

}  // namespace engine::physics
