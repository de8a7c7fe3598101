/*
 * Opens a door while a visitor stands in its trigger, and closes it when the last has gone. The
 * server compares the visitors with isDoorOpen each frame and slides the door itself; clients
 * slide it when the changed variable reaches them.
 */
#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Tween.h"
#include "game/world/Visitors.h"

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
    void OnTriggerEnter(Collider& other) override {
        if (other.Owner().Tag() == "Player") visitors_.Enter(other);
    }
    void OnTriggerExit(Collider& other) override { visitors_.Leave(other); }
    void OnFrame() override {
        // Has to come before IsEmpty, whose answer it can change.
        visitors_.TakeGone();
        const bool isWanted = !visitors_.IsEmpty();
        if (!isServer() || isDoorOpen == isWanted) return;
        isDoorOpen = isWanted;
        Slide(isWanted);
    }
    void OnOpenChanged(bool, bool isOpen) { Slide(isOpen); }

private:
    void Slide(bool isOpen) {
        constexpr float Time = 0.5f;  // s
        if (!door) return;
        // A door that turns back halfway must not be pulled by two tweens.
        StopTweens(*door);
        // With the default opensBy, a door that is closed at (2, 0, 0) slides to (3, 0, 0).
        TweenLocalPosition(*door, isOpen ? closedAt_ + opensBy : closedAt_, {.Seconds = Time, .Easing = Ease::InOutQuad});
    }

    Visitors visitors_;
    Vec3 closedAt_{0, 0, 0};
};
COMPONENT(DoorManager) {
    field("door", &DoorManager::door).Help("What slides");
    field("opensBy", &DoorManager::opensBy).Unit("m");
}
NETWORKED(DoorManager, "DoorManager") { net.Variable(&DoorManager::isDoorOpen, &DoorManager::OnOpenChanged); }

}  // namespace game
