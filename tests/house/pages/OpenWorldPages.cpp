/*
 * Three small networked objects, each with another way across the network. A key press travels
 * from the player's Feet to the server as a command, a broken Window is a synchronised variable,
 * and a Bell's ring is a call that the server sends out. What Send names is registered in the
 * NETWORKED block of its type.
 */
#include "engine/audio/AudioSource.h"
#include "engine/net/Networked.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Stage.h"
#include "game/combat/Target.h"
#include "game/items/ItemDrop.h"
#include "game/screens/Attention.h"

// What docs/world.md, shots.md and trade.md show.
namespace game::open_world_pages {

struct Ball : NetworkComponent {};
COMPONENT(Ball) {}
NETWORKED(Ball, "Ball") {}

struct Feet : NetworkComponent {  // on Player.template
    void OnFrame() override {
        if (isLocalPlayer() && Attention::WasPressedInPlay(Key::K)) Send<&Feet::CmdKick>(GetStage().FindFirst<Ball>());
    }
    void CmdKick(Ball* ball) {  // on the server: none when it lies in another instance
        const Vec3 way = ball ? ball->Owner().Position() - Owner().Position() : Zero;
        // The ball must be nearer than 2. Normalizing makes the kick equally strong at any
        // distance: an offset of (0, 0, 1.5) gives a velocity of (0, 0, 8).
        if (ball && Length(way) < 2) ball->Owner().Get<RigidBody>()->SetVelocity(Normalized(way) * 8.0f);
    }
};
COMPONENT(Feet) {}
NETWORKED(Feet, "Feet") { net.Command<&Feet::CmdKick>(); }

class Window final : public Target {
public:
    SyncVar<bool> isBroken;
    void TakeDamage(int32_t, AttackType, const std::string&) override {
        // The server alone decides that the window is broken; elsewhere a hit changes nothing
        // here.
        if (isServer()) isBroken = true;
    }
};
COMPONENT(Window) {}
NETWORKED(Window, "Window") { net.Variable(&Window::isBroken); }

class Bell final : public NetworkComponent, public INetInteractable<PlayerInventoryModule> {
public:
    void OnServerInteract(PlayerInventoryModule&) override { Send<&Bell::RpcRing>(); }
    void OnClientInteract(PlayerInventoryModule&) override {}
    std::string GetInfoText() const override { return "Ring"; }
    void RpcRing() { Owner().Get<AudioSource>()->Play(); }
};
COMPONENT(Bell) {}
NETWORKED(Bell, "Bell") { net.Call<&Bell::RpcRing>(); }

}  // namespace game::open_world_pages
