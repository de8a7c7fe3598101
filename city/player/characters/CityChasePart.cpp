// What a police chase needs of a city: a navigation mesh for its cars, and a count of them.
#include "city/core/CullConfig.h"
#include "city/npc/ChaserController.h"
#include "city/player/CitySettingsInitializer.h"
#include "city/player/GameplayScreen.h"
#include "city/run/CityBuilder.h"
#include "city/run/CityNavMesh.h"

namespace city {

CITY_PART(Chase, 56) {
    constexpr float HalfWidth = 1.1f;  // of a car
    auto* chase = city.Find<ChaserController>();
    if (chase && chase->carsInAll > 0 && CitySettingsInitializer::HasPlayer(city))
        city.Add<PoliceSquadPresenter>(chase->Owner());
    if (!chase || chase->carNavMeshSurface) return;
    CityNavMesh::AddTo(city, {.AgentType = NavAgentType::Car, .Radius = HalfWidth});
    for (CityNavMesh* mesh : city.Stage().FindAll<CityNavMesh>()) {
        if (mesh->AgentType != NavAgentType::Car) continue;
        mesh->reach = city.Culling().maxDistance;
        mesh->Owner().SetActive(false);
        chase->carNavMeshSurface = mesh->Owner();
    }
}

}  // namespace city
