#include "city/npc/NpcFactories.h"

#include "engine/base/Log.h"

namespace city {

void ReportUnknownNpc(const Component& factory, std::string_view npcId) {
    Log::Information("{0}. Npc ID '{1}' not found. Make sure you have added the NPC to the {0}.", factory.Name(), npcId);
}

}  // namespace city
