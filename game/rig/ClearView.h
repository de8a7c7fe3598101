#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

class ThirdPersonController;

// A player with his back to a wall has the camera in his neck, and would see himself from within. So the figure that is
// steered here is not drawn then.
class ClearView final : public Component {
public:
    bool standsBeforeTheView = false;  // a camera shows the player something that he stands in front of

    void OnCreate() override;
    void OnLateFrame() override;

private:
    template <typename Renderer>
    void Hide();
    bool HidesTheView() const;

    Ref<ThirdPersonController> controller_;
    std::vector<Ref<Component>> hidden_;
    bool isShown_ = true;
};

}  // namespace game
