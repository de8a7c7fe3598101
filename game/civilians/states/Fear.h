#pragma once

#include "engine/base/Maths.h"
#include "game/civilians/states/BaseState.h"
#include "game/fright/Flight.h"

namespace game {

// It runs away from a shot, an explosion and the like, with its arms over its head, until it has been quiet for a while.
// Whoever aims from close by makes it put its hands up first.
class FleeingState final : public BaseState {
public:
    const char* Name() const override { return handsDownAt_ > 0 ? "has its hands up" : "flees"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;

    void Notice(const Vec3& danger, float reach, double now);
    void PutHandsUp(const Vec3& threat, double now);

private:
    Flight flight_;
    bool knowsWay_ = false;
    double beginsAt_ = 0, calmAt_ = 0, handsDownAt_ = 0, looksAgainAt_ = 0;
    Vec3 threat_{0, 0, 0};
};

}  // namespace game
