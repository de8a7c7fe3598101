#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Tween.h"
#include "game/Game.h"

namespace game {

// A door that slides open for whoever walks up to it.
class DoorManager final : public NetworkComponent {
public:
    SyncVar<bool> isDoorOpen;
    Ref<SceneObject> door;
    Vec3 opensBy{1, 0, 0};  // metres, seen from what the door hangs in

    void OnCreate() override {
        if (door) closedAt_ = door->LocalPosition();
    }
    void OnTriggerStay(Collider& other) override { Set(other, true); }
    void OnTriggerExit(Collider& other) override { Set(other, false); }
    void OnOpenChanged(bool, bool isOpen) { Slide(isOpen); }

private:
    void Set(const Collider& other, bool isOpen) {
        if (!isServer() || isDoorOpen == isOpen || other.Owner().Tag() != "Player") return;
        isDoorOpen = isOpen;
        Slide(isOpen);
    }
    void Slide(bool isOpen) {
        constexpr float Time = 0.5f;  // s
        if (!door) return;
        StopTweens(*door);
        TweenLocalPosition(*door, isOpen ? closedAt_ + opensBy : closedAt_, {.Seconds = Time, .Easing = Ease::InOutQuad});
    }

    Vec3 closedAt_{0, 0, 0};
};
COMPONENT(DoorManager) {
    field("door", &DoorManager::door).Help("What slides");
    field("opensBy", &DoorManager::opensBy).Unit("m");
}
NETWORKED(DoorManager, "DoorManager") { net.Variable(&DoorManager::isDoorOpen, &DoorManager::OnOpenChanged); }

}  // namespace game
