#pragma once

#include "engine/physics/shapes/ShapeParts.h"
#include "engine/physics/space/Batches.h"
#include "engine/physics/space/Link.h"
#include "engine/physics/space/Roster.h"
#include "engine/physics/space/Space.h"
#include "engine/physics/space/Suspension.h"

#include <BulletCollision/NarrowPhaseCollision/btPersistentManifold.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>

#include <list>

namespace engine::physics {

// The contact points between two pieces.
struct Patch {
    std::pair<int, int> Pieces;
    double Radii[2] = {};  // of the two pieces
    uint64_t Seen = 0;     // the step
    std::unique_ptr<btPersistentManifold> Points;
};

// Two fixtures whose bounds meet. If only one has a body, it is the first.
struct Pair {
    Fixture* Sides[2];
    int Slots[2] = {};  // in the lists of the two
    std::list<Pair>::iterator Self;
    int ReportedSlot = -1;
    uint64_t Sought = 0, Solved = 0;  // the last step in which it was
    int Substeps = 1;                 // of that solve: the points keep the impulse of one
    std::vector<Patch> Patches;
    bool Overlaps = false;  // of a trigger
    bool WasTouching = false;
    double Impulse = 0;
    Vec3 RelativeVelocity{0, 0, 0};

    bool IsTrigger() const { return Sides[0]->settings_.IsTrigger || Sides[1]->settings_.IsTrigger; }
    Fixture& Other(const Fixture& fixture) const { return *Sides[Sides[0] == &fixture]; }
    std::pair<uint64_t, uint64_t> Key() const { return std::minmax(Sides[0]->Order, Sides[1]->Order); }
};

// Bodies that touch or are linked, and so are solved together. The numbers are ranges of the step's lists.
struct Island {
    struct Range {
        int Begin = 0, End = 0;
    };
    Range Bodies, Pairs, Links;
};

struct SpaceInside {
    // Fixtures of the same categories and kind share a tree, so a query for rare categories walks only small trees.
    struct Tree {
        enum class Kind : uint8_t { Standing, Moving, Endless } What;
        uint32_t Categories;
        btDbvt Leaves;
        int Inserted = 0;  // since it was last balanced
    };
    // A fixture that a seeking one found, and their pair if they have one already.
    struct Find {
        Fixture *Seeker, *Found;
        Pair* Known;
    };

    explicit SpaceInside(const Vec3& origin);

    // Space.cpp: where fixtures are.
    btTransform ToInside(const RigidTransform& place) const;
    RigidTransform ToWorld(const btTransform& place) const;
    ShapeAt ShapeOf(const Fixture& fixture) const;
    static bool Moves(const Fixture& fixture) { return fixture.body_ || fixture.settings_.Walks; }
    void File(Fixture& fixture);  // after its settings or its body's pose were changed
    void Unfile(Fixture& fixture);
    Volume RoomFor(const Fixture& fixture) const;
    void FitLeaf(Fixture& fixture);
    void Disturb(Fixture& fixture);

    // Pairs.cpp: which fixtures touch.
    void FindPairs();
    void Seek(Fixture& seeker, std::vector<Find>& finds) const;
    static bool MayTouch(const Fixture& a, const Fixture& b);
    static bool StandsBefore(const Fixture& moving, const Fixture& other);
    Pair& AddPair(Fixture& a, Fixture& b);
    void RemovePair(Pair& pair);
    void Collide(Pair& pair) const;
    void CollidePieces(Pair& pair, std::pair<int, int> indexes, const Piece& a, const Piece& b, const btVector3& travel,
                       double reach) const;
    bool IsSeam(const Fixture& moving, const Piece& piece, const Piece& triangle, const Gap& gap) const;
    void NoticeCrossing(Pair& pair) const;
    void ReportTouches();
    void Report(Pair& pair);
    // How far a body would go in this step if nothing were in its way, and how far its fixture would swing besides.
    btVector3 TravelOf(const Body* body) const;
    double SwingOf(const Fixture& fixture) const;
    btRigidBody& RigidOf(const Body* body) const { return body ? *body->rigid_ : Ground; }

    // Step.cpp: how bodies move.
    void Step(float seconds);
    void Prepare(Body& body);
    void ApplyGravity(Body& body) const;
    void WakeInStep(Body* body) const;
    void BuildIslands();
    void GrowIsland(Body& seed);
    void SolveIslands() const;
    void Solve(const Island& island) const;
    void Finish(Body& body, double deepest) const;
    void KeepBeforeWalls(const Fixture& fixture, double deepest) const;
    // Where its centre of mass was before it was last solved.
    static const btTransform& StartOf(const Body& body) { return body.rigid_->getInterpolationWorldTransform(); }
    void LetSleep(const Island& island);
    void RefitMoved();

    btVector3 Origin;
    btVector3 Gravity{0, -9.81f, 0};
    mutable btRigidBody Ground;  // stands for everything without a body
    std::vector<std::unique_ptr<Tree>> Trees;
    std::list<Pair> Pairs;
    Roster<Body, &Body::slot_> Bodies;
    Roster<Body, &Body::awakeSlot_> Awake;
    Roster<Fixture, &Fixture::disturbedSlot_> Disturbed;  // new or changed: they look for others in the next step
    Roster<Pair, &Pair::ReportedSlot> Reported;           // in every step, also while both sides rest
    Roster<Suspension, &Suspension::slot_> Suspensions;

    // Of the step that runs, or ran last.
    uint64_t StepNumber = 0;
    double Seconds = 0;
    std::vector<Fixture*> Seekers;
    std::vector<std::vector<Find>> Finds;
    std::vector<Pair*> Near, Parted;
    std::vector<Island> Islands;
    std::vector<Body*> IslandBodies;
    std::vector<Pair*> IslandPairs;
    std::vector<Link*> IslandLinks;
    std::vector<Touching> Touches;
    std::vector<TouchPoint> TouchPoints;
};

inline Fixture& FixtureIn(const btDbvtNode& leaf) { return *static_cast<Fixture*>(leaf.data); }

}  // namespace engine::physics
