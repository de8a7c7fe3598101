// The characters of every city with a player: their factories, their bodies, and what they walk by.
#include "city/npc/NpcAuthoring.h"
#include "city/npc/NpcEntityFactories.h"
#include "city/pedestrians/ConfigAuthorings.h"
#include "city/player/GeneralSettingData.h"
#include "city/run/CityBuilder.h"
#include "city/run/CityNavMesh.h"

namespace city {

CITY_PART(Characters, 55) {
    const auto* settings = dynamic_cast<const GeneralSettingData*>(&city.Settings());
    if (!settings) return;
    if (!city.Find<NpcEntityFactory>()) city.Stage().Copy(*Assets::LoadTemplate("City/Characters/Characters"), &city.Root());
    city.AddConfig<NpcGroundConfigAuthoring>();
    city.AddConfig<NavAgentConfigAuthoring>();
    if (settings->PlayerSelected() && settings->BuiltInSolution()) CityNavMesh::AddTo(city, {.TileSize = 16});
}

}  // namespace city
