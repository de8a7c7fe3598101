#pragma once

#include "city/core/CullComponents.h"
#include "city/road/CityRoads.h"

#include <optional>
#include <string>

namespace city {

// What kind of city is wanted.
struct CityPlan {
    CityRoadsPlan Roads{.Columns = 6, .Rows = 6};
    std::string Scene;  // roads that a designer has laid, as in "Scenes/SmallCity", in place of `Roads`
    int Cars = 200;     // that drive at the same time
    int Seed = 1;       // of everything that is drawn by lot

    // How far the city lives around the cull point, in metres, and how much of that is in view: no car appears there.
    // What is left empty comes from content/City/CullConfig.asset; CityRun::Culling() has the values in force.
    std::optional<city::CullMethod> CullMethod;
    std::optional<float> LivingDistance;
    std::optional<float> VisibleDistance;
};

}  // namespace city
