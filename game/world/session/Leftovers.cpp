#include "game/world/Leftovers.h"

#include "engine/net/Network.h"
#include "engine/net/NetworkConnection.h"
#include "engine/net/NetworkPlace.h"
#include "engine/scene/Describe.h"

#include <algorithm>
#include <map>

namespace game {

COMPONENT(Leftovers) {}

void Leftovers::Add(SceneObject& thing, const NetworkComponent& from) {
    NetworkServer::Spawn(thing);
    NetworkPlace* place = NetworkPlace::Of(thing);
    if (!place) return;
    Leftovers* found = place->Owner().Get<Leftovers>();
    auto& things = (found ? *found : place->Owner().Add<Leftovers>()).things_;
    std::erase_if(things, [](const Leftover& each) { return !each.Thing; });  // somebody has taken it
    const NetworkConnection* owner = from.OwnerConnection();
    things.push_back({thing, owner ? owner->Address() : ""});
    if (things.size() <= Most) return;
    std::map<std::string, int> counts;
    for (const Leftover& each : things) ++counts[each.Address];
    const auto most = std::ranges::max_element(counts, {}, [](const auto& entry) { return entry.second; });
    const auto oldest = std::ranges::find(things, most->first, &Leftover::Address);
    NetworkServer::Destroy(oldest->Thing.Get());
    things.erase(oldest);
}

}  // namespace game
