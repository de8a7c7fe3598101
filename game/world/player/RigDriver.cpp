#include "engine/net/NetworkComponent.h"
#include "engine/scene/Describe.h"
#include "game/rig/InputHandler.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

// Gives the local player's rig its camera, and ticks its parts in their order. Everybody else's stay passive.
class RigDriver final : public NetworkComponent {
public:
    void OnStart() override {
        if (!isLocalPlayer()) return SetEnabled(false);
        input_ = Owner().Get<InputHandler>();
        controller_ = Owner().Get<ThirdPersonController>();
        input_->SetEnabled(true);
        controller_->TPStart();
        controller_->TakeCamera();
    }

    void OnFrame() override {
        input_->TickInput();
        if (controller_->Enabled()) controller_->TickUpdate();
    }

    void OnLateFrame() override { controller_->TickLateUpdate(); }

private:
    Ref<InputHandler> input_;
    Ref<ThirdPersonController> controller_;
};
COMPONENT(RigDriver) {}

}  // namespace game
