#include "game/character/NetworkInfo.h"

#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"

namespace game {

COMPONENT(NetworkInfo) {}

bool NetworkInfo::IsServer() const { return !RoomClient::CurrentRoom() || RoomClient::IsMasterClient(); }

bool NetworkInfo::IsLocalPlayer() const {
    if (!RoomClient::CurrentRoom()) return true;
    const RoomView* view = Owner().Get<RoomView>();
    return view && view->IsMine();
}

bool NetworkInfo::IsServer(const SceneObject& object) {
    const NetworkInfo* info = object.GetInParents<NetworkInfo>(/*includeInactive=*/true);
    return !info || info->IsServer();
}

bool NetworkInfo::IsLocalPlayer(const SceneObject& object) {
    const NetworkInfo* info = object.GetInParents<NetworkInfo>(/*includeInactive=*/true);
    return !info || info->IsLocalPlayer();
}

}  // namespace game
