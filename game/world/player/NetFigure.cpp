#include "engine/animation/Animator.h"
#include "engine/net/NetworkComponent.h"
#include "engine/scene/Describe.h"
#include "game/rig/MotionAnimator.h"

namespace game {

// Animates a networked figure only where it is seen: not on a dedicated server, nor on a host that plays in another instance.
class NetFigure final : public NetworkComponent {
public:
    void OnStartServer() override { SetShown(false); }
    void OnStartClient() override { SetShown(true); }

private:
    void SetShown(bool isShown) {
        if (MotionAnimator* motion = Owner().Get<MotionAnimator>()) motion->SetEnabled(isShown);
        if (Animator* animator = Owner().Get<Animator>()) animator->SetEnabled(isShown);
    }
};
COMPONENT(NetFigure) {}

}  // namespace game
