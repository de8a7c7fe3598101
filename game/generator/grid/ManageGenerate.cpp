#include "game/generator/ManageGenerate.h"

#include "engine/base/Log.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/scene/Describe.h"
#include "game/generator/CityGen.h"
#include "game/generator/FindInScene.h"

namespace game {

COMPONENT(ManageGenerate) {
    field("generateCity", &ManageGenerate::generateCity).Help("None: the first one in the scene");
    field("aISurface", &ManageGenerate::aISurface).Help("None: the first one in the scene");
    field.Order(-100);  // before everything that asks for blocks, path points or the mesh
}

void ManageGenerate::OnStart() {
    if (!generateCity) generateCity = FindFirstInScene<CityGen>(*this);
    if (!aISurface) aISurface = FindFirstInScene<NavMeshSurface>(*this);
    GenerateCity();
    GenerateNavMesh();
}

void ManageGenerate::GenerateCity() {
    CityGen& city = *generateCity;
    city.ClearBuildings();
    city.ClearBlocks();
    city.ClearPerimeter();
    city.Generate();
    city.GenerateBuildings();
    Log::Information("{}: {} blocks, {} houses", city.Name(), city.listOfBlocks.size(), city.GeneratedBuildings->ChildCount());
}

void ManageGenerate::GenerateNavMesh() { aISurface->BeginBuild(); }

bool ManageGenerate::navMeshCreated() const { return aISurface && aISurface->IsBuilt(); }

}  // namespace game
