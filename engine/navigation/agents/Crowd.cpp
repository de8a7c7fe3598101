// One frame of all agents: each steers along its path, dodges those ahead, and is pushed out of those that it touches.
#include "engine/base/Cells.h"
#include "engine/base/FramePoints.h"
#include "engine/base/KeyedLists.h"
#include "engine/base/Peer.h"
#include "engine/navigation/NavObstacle.h"
#include "engine/navigation/agents/Mover.h"
#include "engine/scene/Stage.h"

namespace engine::navigation {

namespace {

// At most this many of the nearest bodies reach the avoidance query, which is also set up for this
// number. Pushing apart has no such limit.
constexpr size_t MostNeighbours = 6;
constexpr float LookAhead = 3;      // metres between two bodies
// ForNear visits bodies of the same or a lower number, so the lowest int is in the way of every
// agent.
constexpr int Immovable = INT_MIN;  // the priority of what gives way to nobody

// An agent, or a piece of an obstacle, as the others see it during a frame: an upright cylinder.
struct Body {
    // Position is the middle of the underside: an agent's feet, or the bottom of an obstacle's
    // box.
    Vec3 Position, Velocity, WantedVelocity;
    float Radius, Height;
    int Priority;
    const Scene* World;
    // Its index in bodies_. The grid holds copies, so this is how a body knows itself and how ties
    // are broken.
    size_t Number = 0;
};

// How far `self` moves to get out of `other`. Equals go half of the way each.
Vec3 PushOutOf(const Body& self, const Body& other, float overlap) {
    Vec3 away = NormalizedSafe(Flat(self.Position - other.Position));
    // Two on the very same spot have no direction between them; comparing numbers sends them to
    // opposite sides.
    if (away == Zero) away = self.Number < other.Number ? Right : -Right;
    return away * (other.Priority == self.Priority ? overlap / 2 : overlap);
}

class Crowd {
public:
    Crowd() {
        constexpr int MostWalls = 8;
        // Detour ignores circles and wall segments beyond these two numbers.
        if (!avoidance_.init(MostNeighbours, MostWalls)) throw std::bad_alloc();
    }

    // All agents sync and steer before the first one moves. Dodging and pushing then read the
    // bodies recorded here, so nobody reacts to a neighbour that has already moved this frame.
    void Frame(const Registry& registry, float seconds) {
        bodies_.clear();
        walkers_.clear();
        for (Mover* mover : registry.Movers) AddAgent(*mover, seconds);
        if (walkers_.empty()) return;
        for (const NavObstacle* obstacle : registry.Obstacles)
            if (obstacle->Box() && !obstacle->Hole()) AddObstacle(*obstacle);
        File();
        for (const auto& [mover, body, looks] : walkers_) {
            // The dodge is renewed only on a look and stays in the mover until the next one, while
            // push and move happen every frame. Null clears it.
            if (looks) mover->Dodge(mover->WantedVelocity() != Zero ? Surroundings(bodies_[body]) : nullptr);
            mover->Move(Push(bodies_[body], seconds), seconds);
        }
    }

private:
    struct Walker {
        navigation::Mover* Mover;
        size_t Body;
        bool Looks;
    };

    // Sync must come first, as the mesh may have changed, and Steer before the body is recorded,
    // as it sets the wanted velocity. An agent without a mesh neither moves nor is seen.
    void AddAgent(Mover& mover, float seconds) {
        mover.Sync();
        if (!mover.Mesh()) return;
        const NavMeshAgent& agent = mover.Agent;
        const bool looks = mover.Steer(seconds);
        // The index is that of the body added next.
        if (agent.updatePosition) walkers_.push_back({&mover, bodies_.size(), looks});
        bodies_.push_back({mover.Position(), mover.Velocity, mover.WantedVelocity(), agent.radius, agent.height,
                           agent.updatePosition ? agent.avoidancePriority : Immovable, mover.Mesh()->World, bodies_.size()});
    }

    // A box is a row of cylinders.
    void AddObstacle(const NavObstacle& obstacle) {
        constexpr float MostPieces = 16;
        const Footprint box(*obstacle.Box());
        // Half width 0.5 and half length 2 give radius 0.5, reach 1.5 and 6 gaps: 7 cylinders, 0.5
        // apart. A long thin box gets wider cylinders instead of ever more of them, and the 0.01
        // keeps a box without size from dividing by zero.
        const float radius = std::max({box.HalfWidth, box.HalfLength / MostPieces, 0.01f});
        const float reach = box.HalfLength - radius, gaps = std::ceil(std::max(reach, 0.0f) * 2 / radius);
        for (float i = 0; i <= gaps; ++i) {
            const float along = gaps > 0 ? Lerp(-reach, reach, i / gaps) : 0;
            bodies_.push_back({obstacle.Box()->Center + box.Along * along - Up * box.HalfHeight, obstacle.Velocity(),
                               obstacle.Velocity(), radius, box.HalfHeight * 2, Immovable, obstacle.World(), bodies_.size()});
        }
    }

    void File() {
        // Needs at least one body, which Frame ensures by returning early without walkers.
        widest_ = std::ranges::max(bodies_, {}, &Body::Radius).Radius;
        cellSize_ = std::max(2.0f, widest_ * 2);
        keys_.clear();
        for (const Body& body : bodies_) keys_.push_back(CellKey(CellOf(Flat(body.Position), cellSize_)));
        grid_.File(keys_, [&](int i) { return bodies_[i]; });
    }

    // Calls visit(other, gap) for all within `reach` of the body's surface that it gives way to.
    template <typename F>
    void ForNear(const Body& self, float reach, F&& visit) const {
        // The other's radius is unknown until its cell is read, so the search allows for the
        // widest.
        const float around = self.Radius + widest_ + reach;
        const Int3 low = CellOf(self.Position - around, cellSize_), high = CellOf(self.Position + around, cellSize_);
        for (int x = low.x; x <= high.x; ++x) {
            for (int z = low.z; z <= high.z; ++z) {
                for (const Body& other : grid_[CellKey({x, 0, z})]) {
                    const Vec3 to = other.Position - self.Position;
                    const float touching = self.Radius + other.Radius, distanceSQ = LengthSquared(Flat(to));
                    // The last two tests ask whether the upright extents overlap, so someone on a
                    // bridge overhead is not in the way. The gap is negative when bodies overlap:
                    // radii of 0.35 with centres 0.6 apart give -0.1.
                    if (distanceSQ < (touching + reach) * (touching + reach) && other.Number != self.Number &&
                        other.Priority <= self.Priority && other.World == self.World && to.y < self.Height &&
                        -to.y < other.Height)
                        visit(other, std::sqrt(distanceSQ) - touching);
                }
            }
        }
    }

    // The query is shared by all agents, so the result holds only until the next call.
    // Mover::Dodge adds the walls to it.
    dtObstacleAvoidanceQuery* Surroundings(const Body& self) {
        near_.clear();
        ForNear(self, LookAhead, [&](const Body& other, float gap) { near_.emplace_back(gap, other.Number); });
        if (near_.empty()) return nullptr;
        const auto last = near_.begin() + std::min(near_.size(), MostNeighbours);
        std::partial_sort(near_.begin(), last, near_.end());
        avoidance_.reset();
        for (const auto& [gap, number] : std::span(near_.begin(), last)) {
            const Body& other = bodies_[number];
            avoidance_.addCircle(&other.Position.x, other.Radius, &other.Velocity.x, &other.WantedVelocity.x);
        }
        return &avoidance_;
    }

    // An overlap is undone over a few frames, or a dense crowd would tremble.
    Vec3 Push(const Body& self, float seconds) const {
        // At 60 frames per second two thirds of the overlap go in one frame; from 0.02 seconds
        // upwards it is the full 0.8.
        constexpr float SharePerSecond = 40, MostShare = 0.8f;
        Vec3 push = Zero;
        ForNear(self, 0, [&](const Body& other, float gap) { push += PushOutOf(self, other, -gap); });
        push *= std::min(SharePerSecond * seconds, MostShare);
        // Pushes from several sides add up, so the sum is held to the body's own radius.
        return Length(push) > self.Radius ? NormalizedSafe(push) * self.Radius : push;
    }

    std::vector<Body> bodies_;
    std::vector<Walker> walkers_;
    std::vector<int> keys_;
    KeyedLists<Body> grid_;
    float widest_ = 0, cellSize_ = 0;
    std::vector<std::pair<float, size_t>> near_;
    dtObstacleAvoidanceQuery avoidance_;
};

void MoveAgents() {
    static PerPeer<Crowd> crowd;
    const Registry& registry = *Registry::Current();
    if (registry.Movers.empty()) return;
    // Steer divides by the seconds, so a frame in which no time passes must be skipped.
    if (const float seconds = Stage::Current().Time.Now().Delta; seconds > 0) crowd->Frame(registry, seconds);
}
AT_FRAME_POINT(BeforeLateHooks, -10, MoveAgents);

}  // namespace

}  // namespace engine::navigation
