#pragma once

#include "city/graph/PathGraph.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"
#include "engine/input/Input.h"
#include "tests/city/start/StartedGame.h"

namespace city {

void Press(Key key, bool isDown);

// Somebody at the wheel, who sees where he is and presses a player's keys. He follows the lanes within their limits, slows down
// for bends, waits behind cars, for people and at red, and backs off when he is stuck.
class Driver {
public:
    explicit Driver(GameRun& game) : game_(game) {}

    // The metres that were driven in time. `everySecond` is called in between.
    float Drive(float metres, int seconds, const std::function<void()>& everySecond = {});

    bool HasMetATram = false;
    int Crashes = 0;

private:
    struct Spot {
        Vec3 Position{0, 0, 0};
        float Ahead = 0;  // metres
        float Limit = 0;  // m/s
    };

    const EntityManager& Entities() const { return World::Default().Entities(); }
    const PathGraph& Graph() const { return Entities().Single<PathGraph>(); }
    const LocalToWorld& Place() const;
    float Speed() const;
    bool IsLane(int path) const;
    int NearestLane() const;
    int Next(int path) const;
    bool HasRed(int path) const;
    void LookAhead();
    float RoomAhead(float speed) const;
    float SpeedFor(float speed) const;
    void Steer();

    GameRun& game_;
    std::vector<int> way_;            // paths, the present one first
    std::vector<Spot> spots_;         // on it, a metre apart
    float toRed_ = 0;                 // metres
    int standing_ = 0, backing_ = 0;  // frames
};

}  // namespace city
