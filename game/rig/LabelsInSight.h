#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

namespace game {

// What floats above its object, such as a name, doesn't show through houses and vehicles.
class LabelsInSight final : public Component {
public:
    float height = 1.6f;    // metres
    bool areWanted = true;  // else they never show

    void OnFrame() override;

private:
    bool IsInSightFrom(const Vec3& eye) const;

    float sinceLook_ = 0;  // s
};

}  // namespace game
