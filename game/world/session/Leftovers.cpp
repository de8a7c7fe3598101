#include "game/world/Leftovers.h"

#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "engine/scene/Describe.h"

namespace game {

COMPONENT(Leftovers) {}

void Leftovers::Add(SceneObject& thing) {
    NetworkServer::Spawn(thing);
    NetworkPlace* place = NetworkPlace::Of(thing);
    if (!place) return;
    Leftovers* found = place->Owner().Get<Leftovers>();
    auto& things = (found ? *found : place->Owner().Add<Leftovers>()).things_;
    std::erase_if(things, [](const Ref<SceneObject>& each) { return !each; });  // somebody has taken it
    things.emplace_back(thing);
    if (things.size() <= Most) return;
    NetworkServer::Destroy(things.front().Get());
    things.pop_front();
}

}  // namespace game
