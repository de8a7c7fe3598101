#pragma once

#include "city/core/GeneralSettings.h"
#include "city/graph/PathGraph.h"
#include "city/player/PlayerTrafficControl.h"
#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "city/traffic/TrafficControlUtils.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/base/Random.h"
#include "engine/entities/World.h"

namespace city {

struct TrafficFiguresSystem;

// Rides through a small city and chooses at random: a way for each crossing, now and then another lane.
class RandomRider {
public:
    explicit RandomRider(const CityValues& values = {.Cars = 60}, uint32_t seed = 7,
                         WorldSimulationType world = WorldSimulationType::Pellow)
        : City("Scenes/CityInTraffic",
               [&](CityPlan& plan) {
                   static_cast<CityValues&>(plan) = values;
                   plan.Roads.Columns = plan.Roads.Rows = 4;
                   plan.Roads.Lanes = std::max(2, values.Roads.Lanes);
                   plan.settings->worldSimulationType = world;
               }),
          random_(seed) {}

    Entity Car() { return City.Stage().FindFirst<PlayerSpawnTrafficControlService>()->CurrentCar(); }
    int Path() { return City.Entities().Get<TrafficPathComponent>(Car()).CurrentGlobalPathIndex; }
    const TrafficFigures& Figures() { return City.Entities().Single<TrafficFigures>(); }

    bool Start() {
        if (!City.Start()) return false;
        World::Default().CreateSystem<TrafficFiguresSystem>();
        City.Run(1);
        return static_cast<bool>(Car());
    }

    void Ride(int seconds) {
        for (int frame = 0; frame < 60 * seconds; ++frame) {
            if (frame % 60 == 0) Choose();
            const int before = Path();
            City.Frame();
            if (Path() == before) continue;
            const int sentTo = std::exchange(sentTo_, -1);
            WrongWays += sentTo != -1 && Path() != sentTo;
        }
    }

    CityRun City;
    int Ways = 0, Lanes = 0;  // that were chosen
    int WrongWays = 0;        // it went somewhere else

private:
    void Choose() {
        EntityManager& entities = City.Entities();
        const auto ways = TrafficControlUtils::GetWaysOn(entities, Car());
        if (!ways.empty() && !TrafficControlUtils::IsChangingLane(entities, Car())) {
            const PathConnectionElement& way = ways[random_.NextInt(0, static_cast<int>(ways.size()))];
            if (TrafficControlUtils::TakeWay(entities, Car(), way)) {
                sentTo_ = way.GlobalPathIndex;
                ++Ways;
            }
        }
        const auto lanes = entities.Single<PathGraph>().GetParallelPaths(Path());
        if (!lanes.empty() && random_.NextFloat() < 0.1f && TrafficControlUtils::ChangeLane(entities, Car(), lanes.front())) {
            sentTo_ = lanes.front();
            ++Lanes;
        }
    }

    RandomGenerator random_;
    int sentTo_ = -1;  // the path that was chosen last
};

}  // namespace city
