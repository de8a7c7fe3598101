#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace game {

class NetPlayer;
class WorldLabel;

// A pet that goes after its owner. The server leads it; the CompanionManager of that player brings it and takes it away.
class Companion final : public NetworkComponent {
public:
    SyncVar<bool> isStopped = true;
    SyncVar<NetRef<NetPlayer>> owner;
    Ref<WorldLabel> companionText;

    void Stop();
    void Walk();
    void Run();

    void OnStartServer() override;
    void OnFrame() override;

private:
    void Go(float speed);
    void ShowLabel();
    void Follow(const Vec3& place);

    bool isRunning_ = false;
};

}  // namespace game
