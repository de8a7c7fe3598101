/*
 * Describes the fields of a city's plan: their names in the file, labels, help, ranges and when
 * they are shown. The helpers in the description give groups of fields a common condition, and
 * HasCarsOfEntities answers for those that depend on the settings. CityBuilder calls ClampToRanges
 * before it builds, so a range given here also corrects values that were written into the file by
 * other means.
 */
#include "city/run/CityPlan.h"

#include "city/core/ChoiceWords.h"
#include "city/core/CullConfig.h"
#include "city/core/GeneralSettings.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

static const ChoiceWords cullWords = ChoiceWords::For<CullMethod>({"Far away", "Also where you don't look"});
static const ChoiceWords carBodyWords =
    ChoiceWords::For<CarBodies>({"Follow their lanes", "Can crash", "Can crash, and have springs"});

ASSET(CityPlan) {
    using Grid = CityRoadsPlan;
    // Describes a member of the nested Roads record as if it were the plan's own, and shows it
    // only while the plan uses the grid. A plan with a roads file has no use for these numbers.
    const auto grid = [&](std::string_view name, auto member) {
        return field(name, &CityPlan::Roads, member).ShowIf(&CityPlan::HasGrid);
    };
    field("settings", &CityPlan::settings).Help("What is simulated. A settings initializer in the scene may name its own");
    field("culling", &CityPlan::culling);
    field("roads", &CityPlan::RoadsFile).Help("A scene with roads, like Scenes/SmallCity, in place of the grid");
    field("cars", &CityPlan::Cars).Range(0, 100'000).Help("How many drive at the same time, if the streets have room");
    field("people", &CityPlan::People).Range(0, 100'000).Help("How many walk at the same time");
    grid("columns", &Grid::Columns).Range(2, 200).Label("Crossings, west to east").Help("How wide the city is");
    grid("rows", &Grid::Rows).Range(2, 200).Label("Crossings, south to north").Help("How deep the city is");
    grid("lanes", &Grid::Lanes).Range(1, 3).Help("How many lanes a street has each way");
    grid("sideLanes", &Grid::SideLanes)
        .Range(0, 2)
        .Label("Lanes of side streets")
        .Help("Of the streets between the avenues; 0: all streets are alike");
    // With SideLanes at 0 all streets are alike, and the distance between avenues means nothing.
    // The condition names HasGrid itself, so it is complete without the one that the helper sets.
    grid("avenueEvery", &Grid::AvenueEvery)
        .Range(1, 200)
        .Label("Blocks between avenues")
        .ShowIf([](const CityPlan& plan) { return plan.HasGrid() && plan.Roads.SideLanes > 0; })
        .Help("Avenues are the streets with all lanes");
    grid("streetLength", &Grid::StreetLength).Range(20, 2000).Unit("m").Help("Between the edges of two crossings");
    grid("missingStreets", &Grid::MissingStreets)
        .Range(0, 0.25)
        .Unit("share")
        .Help("Of the inner streets, so many are left out");
    grid("streetSeed", &Grid::Seed).Range(0, 1'000'000).Label("Street pattern").Help("Decides which streets are left out");
    field("parkingStreets", &CityPlan::ParkingStreets)
        .Range(0, 1)
        .Unit("share")
        .Label("Streets with parking")
        .ShowIf(&CityPlan::HasGrid)
        .Help("Of the streets of 96 m or more, so many have parking places");
    const auto transport = [&](std::string_view name, auto member) {
        return field(name, &CityPlan::Transport, member).ShowIf(&CityPlan::HasGrid);
    };
    transport("buses", &TransportPlan::Buses)
        .Range(0, 24)
        .Help("How many run on the two bus lines. Lines need 4 x 4 crossings");
    // Trams ask for more than the grid: the settings must also allow cars of entities.
    transport("trams", &TransportPlan::Trams)
        .Range(0, 12)
        .ShowIf([](const CityPlan& plan) { return plan.HasGrid() && plan.HasCarsOfEntities(); })
        .Help("How many run on the tram line");
    transport("trains", &TransportPlan::Trains).Range(0, 6).Help("How many run on the ring around the city");
    transport("carPark", &TransportPlan::HasCarPark).Help("A street of 100 m or more becomes one, with twelve places");
    field("seed", &CityPlan::Seed).Range(0, 1'000'000).Label("Random seed").Help("Another number, another city life");

    // Describes one Override as two fields, a switch and a value. It returns the value's field, so
    // the Label, Range and Help that callers chain on go to the value, while the switch is
    // finished here. Without `acts` the switch is shown at all times.
    const auto overriding = [&]<typename T>(
                                std::string_view switchName, std::string_view switchLabel, std::string_view name,
                                Override<T> CityValues::*member,
                                bool (*acts)(const CityPlan&) = [](const CityPlan&) { return true; }) {
        field(switchName, member, &Override<T>::IsOn)
            .ShowIf(acts)
            .Label(switchLabel)
            .Help("In place of what the city's other settings say");
        // The value appears when `acts` holds and its switch is on.
        return field(name, member, &Override<T>::Value).ShowIf(acts).ShowIf(switchName);
    };
    overriding("overrideCullMethod", "Choose where the city sleeps", "cullMethod", &CityPlan::CullMethod)
        .Label("The city sleeps")
        .Help("Where you don't look, it then lives only close to you, which saves time");
    overriding("overrideLivingDistance", "Choose how far the city lives", "livingDistance", &CityPlan::LivingDistance)
        .Range(10, 1e6)
        .Unit("m")
        .Help("Cars that drive farther from the camera vanish");
    overriding("overrideVisibleDistance", "Choose where new cars appear", "visibleDistance", &CityPlan::VisibleDistance)
        .Label("New cars appear beyond")
        .Range(0, 9999)
        .Unit("m")
        .Help("From the camera, so that you don't see them come out of nothing");
    overriding("overrideBodies", "Choose the physics of cars", "bodies", &CityPlan::Bodies,
               [](const CityPlan& plan) { return plan.HasCarsOfEntities(); })
        .Label("Cars in view")
        .Help("The more they can do, the more time each of them costs");
}

// A plan that names no settings counts as having such cars, so the fields for trams and car
// physics stay visible until settings say otherwise.
bool CityPlan::HasCarsOfEntities() const { return !settings || settings->PellowSimulation(); }

void CityPlan::ClampToRanges() {
    // Fields are located from the address of the base object, which need not equal that of the
    // whole plan.
    SettingsAsset* owner = this;
    for (const Field& field : Type().Fields()) {
        // Clamp corrects the value and tells whether it had to: 500 columns become 200, with a
        // warning, while 150 pass in silence. Whether a field is shown plays no part, so hidden
        // ones are corrected too.
        if (field.HasRange() && field.Type->Clamp(field.In(owner), field.Min, field.Max))
            Log::Warning("{}: {} must lie between {} and {}, and now does", Name(), field.Name, field.Min, field.Max);
    }
}

}  // namespace city
