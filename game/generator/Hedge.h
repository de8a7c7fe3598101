#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

namespace engine {
struct QueryBox;
}

namespace game {

// Stops people, but no vehicle: that flattens what it reaches, on each peer for itself, and becomes slower. The gap closes
// while nobody looks.
class Hedge final : public Component {
public:
    static constexpr float Drag = 0.12f;  // the share of its speed that a vehicle loses in each piece

    void OnCreate() override;

    // The middles of the pieces that this flattens, of all hedges.
    static std::vector<Vec3> Flatten(const QueryBox& swept, const SceneObject& worldOf);

private:
    void Split();
    bool IsInUse() const;
    Routine GrowUnseen();

    std::vector<Ref<SceneObject>> pieces_;  // none while it is whole
};

}  // namespace game
