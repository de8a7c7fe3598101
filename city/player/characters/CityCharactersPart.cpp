// The characters of every city with a player: their factories, their bodies, and what they walk by.
#include "city/npc/NpcAuthoring.h"
#include "city/npc/NpcEntityFactories.h"
#include "city/pedestrians/ConfigAuthorings.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/run/CityBuilder.h"
#include "city/run/CityNavMesh.h"

namespace city {

namespace {

// Made when somebody needs it, and only near the player: each tile takes a good part of a frame.
void AddNavMesh(CityBuilder& city, NpcEntityFactory& bodies) {
    constexpr float FarthestCharacter = 60;
    if (city.Find<NavMeshSurface>()) return;  // that of the pedestrians
    CityNavMesh::AddTo(city, {.TileSize = 16});
    auto* mesh = city.Find<CityNavMesh>();
    if (!mesh) return;
    mesh->reach = FarthestCharacter;
    mesh->tilesPerFrame = 1;
    mesh->SetEnabled(false);
    bodies.navMesh = mesh;
}

}  // namespace

CITY_PART(Characters, 55) {
    if (!CitySettingsInitializer::HasPlayer(city)) return;
    if (!city.Find<NpcEntityFactory>()) {
        const SceneObject* characters = Assets::LoadTemplate("City/Characters/Characters");
        if (!characters) return;  // the log says so
        city.Stage().Copy(*characters, &city.Root());
    }
    city.AddConfig<NpcGroundConfigAuthoring>();
    city.AddConfig<NavAgentConfigAuthoring>();
    city.AddConfig<NpcCommonConfigAuthoring>();  // bullets find people by it
    AddNavMesh(city, *city.Find<NpcEntityFactory>());
}

}  // namespace city
