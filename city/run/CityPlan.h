#pragma once

#include "city/core/CullComponents.h"
#include "city/road/CityRoads.h"
#include "engine/scene/Assets.h"

#include <string>

namespace city {

class CullConfig;
class GeneralSettingDataSimulation;

// A value that can take the place of another. It is no std::optional, because a menu shows only plain numbers and switches.
template <typename T>
struct Override {
    Override(T value, bool isOn = true) : Value(value), IsOn(isOn) {}

    T Value;
    bool IsOn;
};

enum class CarBodies : int32_t { None, Simple, Sprung };

// What a grid of at least 4 x 4 crossings gets. A kind without vehicles has no line.
struct TransportPlan {
    int Buses = 0;   // on two lines
    int Trams = 0;   // on one
    int Trains = 0;  // on a ring around the city
    bool HasCarPark = false;
};

// The numbers and switches of a plan, as code writes them down.
struct CityValues {
    CityRoadsPlan Roads{.Columns = 6, .Rows = 6};
    std::string RoadsFile;     // roads that a designer has laid, as in "Scenes/SmallCity", in place of the grid
    float ParkingStreets = 0;  // the share of the grid's streets that have parking places
    int Cars = 200;            // that drive at the same time
    int People = 0;            // that walk at the same time
    int Seed = 1;              // of all that is random in the city's life
    TransportPlan Transport;

    // How far the city lives around the cull point, in metres, and how much of that is in view: no car appears there.
    // What is not switched on comes from the plan's `culling`; CityBuilder::Culling() has the values in force.
    Override<city::CullMethod> CullMethod{city::CullMethod::CalculateDistance, /*isOn=*/false};
    Override<float> LivingDistance{500, /*isOn=*/false};
    Override<float> VisibleDistance{120, /*isOn=*/false};

    // What cars in view are. Unless it is switched on, the settings of traffic say.
    Override<CarBodies> Bodies{CarBodies::Simple, /*isOn=*/false};
};

// What kind of city is wanted: content/City/Plan.asset is one. Content and menus see each value as a field of the plan itself.
class CityPlan : public SettingsAsset, public CityValues {
public:
    Ref<GeneralSettingDataSimulation> settings;
    Ref<CullConfig> culling;

    bool HasGrid() const { return RoadsFile.empty(); }
    bool HasCarsOfEntities() const;  // in the hybrid world their physics are given, and no trams run
    // Brings each number into its range, with a warning. Loading does so too, but a menu can write any number.
    void ClampToRanges();
};

}  // namespace city
