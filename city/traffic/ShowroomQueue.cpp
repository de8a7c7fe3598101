#include "city/graph/PathGraph.h"
#include "city/traffic/obstacles/TrafficObstacles.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

// The cars behind this one on a lane, its own or one beside it. None while that lane does not get on, or has a lorry or a bus
// in it, which would hide the others.
int CountFollowers(std::span<const CarHashData> lane, const CarHashData& car) {
    constexpr float Rolling = 1;  // m/s
    if (lane.empty() || lane.front().Speed < Rolling || std::ranges::any_of(lane, IsLong, &CarHashData::Length)) return 0;
    return static_cast<int>(
        std::ranges::count_if(lane, [&](const CarHashData& other) { return other.DistanceToEnd > car.DistanceToEnd; }));
}

// Of the cars well before the end of their street, the one with most followers both in its lane and in a lane to its left.
const CarHashData* FindCarInRush(const PathGraph& graph, const CarsOnPaths& cars) {
    constexpr float LeastToEnd = 20;
    const CarHashData* best = nullptr;
    int most = 0;
    for (int path = 0; path < cars.PathCount(); ++path) {
        for (const CarHashData& car : cars.On(path)) {
            if (car.DistanceToEnd < LeastToEnd || car.HasState(CarHashData::ChangingLane)) continue;
            for (const int beside : graph.GetParallelPaths(path)) {
                if (Cross(car.Forward, graph.GetClosestPoint(beside, car.Position) - car.Position).y > 0) continue;
                const int followers = std::min(CountFollowers(cars.On(path), car), CountFollowers(cars.On(beside), car));
                if (followers > most) best = &car, most = followers;
            }
        }
    }
    return best;
}

}  // namespace

// Moves its object, once, to a car near the head of two long queues that are driving off side by side. What hangs on the
// object, such as a camera, finds the same situation whatever course the traffic has taken.
class ShowroomQueue : public Component {
public:
    float delay = 0;

    void OnStart() override { StartRoutine(MoveLater()); }

private:
    Routine MoveLater() {
        co_await Seconds(delay);
        if (World* world = World::FindDefault()) Move(world->Entities());
    }
    void Move(const EntityManager& entities) {
        const auto* graph = entities.TrySingle<PathGraph>();
        const auto* traffic = entities.TrySingle<TrafficObstacles>();
        if (const CarHashData* car = graph && traffic ? FindCarInRush(*graph, *traffic->Cars) : nullptr)
            Owner().SetPositionAndRotation(car->Position, LookRotation(Flat(car->Forward)));
    }
};
COMPONENT(ShowroomQueue) { field("delay", &ShowroomQueue::delay).Range(0, 3600).Unit("s"); }

}  // namespace city
