#include "city/run/CityPlan.h"

#include "city/core/CullConfig.h"
#include "city/core/GeneralSettings.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

ASSET(CityPlan) {
    using Grid = CityRoadsPlan;
    const auto grid = [&](std::string_view name, auto member) {
        return field(name, &CityPlan::Roads, member).ShowIf(&CityPlan::HasGrid);
    };
    field("settings", &CityPlan::settings).Help("What is simulated. A settings initializer in the scene may name its own");
    field("culling", &CityPlan::culling);
    field("roads", &CityPlan::RoadsFile).Help("A scene with roads, like Scenes/SmallCity, in place of the grid");
    grid("columns", &Grid::Columns).Range(2, 200).Help("Crossings from west to east");
    grid("rows", &Grid::Rows).Range(2, 200).Help("Crossings from south to north");
    grid("lanes", &Grid::Lanes).Range(1, 3).Help("Each way");
    grid("sideLanes", &Grid::SideLanes).Range(0, 2).Help("Of the streets between the avenues; 0: all streets are alike");
    grid("avenueEvery", &Grid::AvenueEvery).Range(1, 200);
    grid("streetLength", &Grid::StreetLength).Range(20, 2000).Unit("m").Help("Between the edges of two crossings");
    grid("missingStreets", &Grid::MissingStreets).Range(0, 1).Help("How many of the inner streets are left out");
    grid("streetSeed", &Grid::Seed).Range(0, 1'000'000).Help("Decides which streets are left out");
    field("parkingStreets", &CityPlan::ParkingStreets)
        .Range(0, 1)
        .ShowIf(&CityPlan::HasGrid)
        .Help("How many of the streets of 96 m or more have parking places");
    field("cars", &CityPlan::Cars).Range(0, 100'000).Help("That drive at the same time");
    field("seed", &CityPlan::Seed).Range(0, 1'000'000).Help("Another number, another city life");

    const auto overriding = [&]<typename T>(std::string_view switchName, std::string_view name,
                                            Override<T> CityValues::*member) {
        field(switchName, member, &Override<T>::IsOn).Help("In place of that of `culling`");
        return field(name, member, &Override<T>::Value).ShowIf(switchName);
    };
    overriding("overrideCullMethod", "cullMethod", &CityPlan::CullMethod);
    overriding("overrideLivingDistance", "livingDistance", &CityPlan::LivingDistance).Range(10, 1e6).Unit("m");
    overriding("overrideVisibleDistance", "visibleDistance", &CityPlan::VisibleDistance).Range(0, 9999).Unit("m");
    field("overrideBodies", &CityPlan::Bodies, &Override<CarBodies>::IsOn)
        .Help("In place of the type in the settings of traffic");
    field("bodies", &CityPlan::Bodies, &Override<CarBodies>::Value).ShowIf("overrideBodies");
}

void CityPlan::ClampToRanges() {
    SettingsAsset* owner = this;
    for (const Field& field : Type().Fields()) {
        if (field.HasRange() && field.Type->Clamp(field.In(owner), field.Min, field.Max))
            Log::Warning("{}: {} must lie between {} and {}, and now does", Name(), field.Name, field.Min, field.Max);
    }
}

}  // namespace city
