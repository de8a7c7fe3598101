#include "engine/input/Input.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/Game.h"

namespace game {

// Walks and jumps alone, for scenes that try out ground: without a network, animations or a camera.
class Playertest final : public Component {
public:
    float playerSpeed = 2, jumpHeight = 1, gravityValue = -9.81f;

    void OnStart() override { controller_ = Owner().GetInChildren<WalkingCapsule>(); }

    void OnFrame() override {
        const float seconds = GetStage().Time.Now().Delta;
        const Input& input = Input::Current();
        const bool groundedPlayer = controller_->IsGrounded();
        if (groundedPlayer) fall_ = std::max(fall_, 0.0f);

        const Vec3 way(input.Axis("Horizontal"), 0, input.Axis("Vertical"));
        controller_->Move(way * (playerSpeed * seconds));
        if (Length(way) > 1e-5f) Owner().SetRotation(LookRotation(way));

        if (groundedPlayer && input.WasPressed("Jump")) fall_ += std::sqrt(jumpHeight * -3 * gravityValue);
        fall_ += gravityValue * seconds;
        controller_->Move(Up * (fall_ * seconds));
    }

private:
    Ref<WalkingCapsule> controller_;
    float fall_ = 0;  // m/s upwards
};
COMPONENT(Playertest) {
    field("playerSpeed", &Playertest::playerSpeed).Range(0, 100).Unit("m/s");
    field("jumpHeight", &Playertest::jumpHeight).Range(0, 100).Unit("m").Help("It jumps half as high again");
    field("gravityValue", &Playertest::gravityValue).Range(-1000, 0).Unit("m/s²");
}

}  // namespace game
