#pragma once

#include "city/npc/NpcFactories.h"
#include "city/player/PlayerSession.h"

namespace city {

class PlayerActorTracker;

// Those of the band who have fallen. When the player has won and plays on, they come back to him from round a corner.
class FallenFriends : public Component {
public:
    void Construct(PlayerSession& session, PlayerActorTracker& tracker, IPlayerMobNpcFactory* factory);
    std::vector<std::string> CallBack();  // gives their names
    void OnFrame() override;

private:
    struct Fallen {
        int Index;  // in the band
        std::string NpcId;
        Ref<SceneObject> Body;
    };
    void NoteFallen();
    bool BringBack(const Fallen& one, const SceneObject& player);  // false: he would be seen to appear

    Ref<PlayerSession> session_;
    Ref<PlayerActorTracker> tracker_;
    INpcFactory* factory_ = nullptr;
    std::vector<Fallen> fallen_, called_;
    double nextLook_ = 0;
};

}  // namespace city
