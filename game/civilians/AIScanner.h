#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

namespace game {

class Pedestrian;

// Looks for other civilians a few times a second. It greets those whom its civilian likes, and finds somebody to insult, or to
// go after. Friends of one group get along.
class AIScanner final : public Component {
public:
    enum class PrejudiceResult : uint8_t { Like, Dislike, Neutral };

    float viewRadius = 10;
    float viewAngle = 90;  // degrees, from side to side
    uint32_t targetMask = 0, obstructionMask = 0;

    bool CanSee(const SceneObject& object) const;
    PrejudiceResult EvaluatePrejudice(const Pedestrian& target) const;

    void OnCreate() override;
    void OnFrame() override;

private:
    void Look();
    void React(Pedestrian& target, PrejudiceResult result);

    float untilLook_ = 0;  // seconds
    Ref<Pedestrian> self_;
};

}  // namespace game
