#pragma once

#include "engine/scene/Component.h"
#include "engine/ui/HitMarks.h"
#include "game/Game.h"

namespace game {

// From where somebody is hit.
class HitArcs final : public Component {
public:
    void Show(const SceneObject& victim, const SceneObject& attacker);
    bool IsEmpty() const { return marks_.IsEmpty(); }
    void OnLateFrame() override;

private:
    ui::HitMarks marks_;
};

}  // namespace game
