#pragma once

#include "city/City.h"
#include "engine/navigation/NavMeshSurface.h"

namespace city {

class CityBuilder;

// A navigation mesh that is made from the city's layout, and goes along with the cull point. Asphalt is `Road`; pavements and
// the paths of parks are `Pedestrians`.
class CityNavMesh : public NavMeshSurface {
public:
    float reach = 140;  // metres from the cull point

    // For a CITY_PART whose feature plans paths. A surface of that type which the scene has already is left to do it.
    static void AddTo(CityBuilder& city, const NavMeshSettings& settings);

    void BeginBuild() override;
    void OnLateFrame() override;
};

}  // namespace city
