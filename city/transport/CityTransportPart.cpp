// The lines and the car park that a plan asks for, and what any city needs that has some.
#include "city/core/EntityBinding.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadPicture.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/run/CityBuilder.h"
#include "city/traffic/ConfigAuthorings.h"
#include "city/traffic/TrafficCarPool.h"
#include "city/traffic/TrafficSettings.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/transport/CityLines.h"
#include "city/transport/StreetFittings.h"
#include "city/transport/TrafficPublicAuthorings.h"
#include "city/transport/TrafficRoute.h"
#include "city/transport/TrainAuthorings.h"
#include "city/transport/TrainStation.h"
#include "city/transport/TransportInitializer.h"
#include "city/transport/layout/Railway.h"
#include "engine/base/Log.h"
#include "engine/render/MeshRenderer.h"

namespace city {

namespace {

constexpr const char *BusModel = "LineBus", *TramModel = "Tram", *TrainModel = "Train";

// Clockwise, on the outer lanes: so it only turns right, and has the pavement at its doors.
struct StreetLine {
    const char *Name, *Model;
    int Vehicles;
    Int2 Reach;  // in crossings, from the middle of the city
    bool HasRails = false, WantsLayBy = false;
    std::vector<GridStreet> Streets = {};
    std::optional<StreetFittings::LayBy> LayBy;
};

// In a grid of 6 x 6 or more that misses no street, they share none.
std::vector<StreetLine> PlanLines(const CityGrid& grid, const TransportPlan& plan) {
    std::vector<StreetLine> lines = {
        {.Name = "Bus line 1", .Model = BusModel, .Vehicles = (plan.Buses + 1) / 2, .Reach = {2, 2}, .WantsLayBy = true},
        {.Name = "Bus line 2", .Model = BusModel, .Vehicles = plan.Buses / 2, .Reach = {3, 1}},
        {.Name = "Tram line", .Model = TramModel, .Vehicles = plan.Trams, .Reach = {1, 3}, .HasRails = true}};
    std::erase_if(lines, [](const StreetLine& line) { return line.Vehicles == 0; });
    std::vector<GridStreet> taken;
    for (StreetLine& line : lines) {
        const Int2 middle = grid.Size() / 2;
        line.Streets = grid.FindRing(middle - line.Reach, middle + line.Reach - 1, taken);
        taken.insert(taken.end(), line.Streets.begin(), line.Streets.end());
    }
    return lines;
}

// In every second street, where there is room.
void AddStops(RoadParent& roads, StreetLine& line) {
    bool isDue = true;
    for (const GridStreet& street : line.Streets) {
        if (!std::exchange(isDue, true) || !street.IsPlain() || street.Length() < StreetFittings::LeastLengthForStop) continue;
        isDue = false;
        const bool getsLayBy = line.WantsLayBy && !line.LayBy && street.Length() > StreetFittings::LeastLengthForLayBy - 0.1f;
        if (getsLayBy) line.LayBy = StreetFittings::AddLayBy(roads, street);
        else StreetFittings::AddStop(roads, street);
    }
}

// The nearest one to the middle that no line uses, and that begins where cars have other ways.
std::optional<GridStreet> FindStreetForCarPark(const CityGrid& grid, std::span<const StreetLine> lines) {
    const auto isFree = [&](const GridStreet& street) {
        const auto isSame = [&](const GridStreet& other) { return other.From == street.From || other.From == street.To; };
        return street.IsPlain() && street.Length() > StreetFittings::LeastLengthForCarPark - 0.1f &&
               std::ranges::none_of(lines, [&](const StreetLine& line) { return std::ranges::any_of(line.Streets, isSame); });
    };
    const Int2 middle = grid.Size() / 2;
    for (int reach = 0; reach <= 2; ++reach) {
        for (int x = middle.x - reach; x <= middle.x + reach; ++x) {
            for (int y = middle.y - reach; y <= middle.y + reach; ++y) {
                for (const Int2 step : {Int2(0, 1), Int2(1, 0), Int2(0, -1), Int2(-1, 0)}) {
                    const auto street = grid.StreetBetween({x, y}, Int2(x, y) + step);
                    if (street && grid.ArmsOf({x, y}) == 4 && isFree(*street)) return street;
                }
            }
        }
    }
    return std::nullopt;
}

TrafficPublicRoute& AddLine(CityBuilder& city, const char* name, const char* model, int vehicles,
                            std::span<Path* const> streets) {
    auto& line = city.Stage().Create(name, &city.SubScene()).Add<TrafficPublicRoute>();
    line.vehicleDataCollection = Assets::Load<VehicleDataCollection>("City/Vehicles");
    line.vehicle = model;
    line.maxVehicleCount = 0;
    if (!LayLine(line, streets)) return line;  // it has said why
    // They can't take another way when a street is full. If one stood before each street of the line, none would ever move.
    constexpr float MetresForEach = 200;
    line.maxVehicleCount = std::clamp(static_cast<int>(line.Length() / MetresForEach), 1, vehicles);
    if (line.maxVehicleCount < vehicles)
        Log::Warning("{}. Only {} of the {} vehicles fit: more would block its streets", name, line.maxVehicleCount, vehicles);
    line.SpreadVehicles();
    return line;
}

void Lay(CityBuilder& city, const StreetLine& line) {
    std::vector<Path*> streets;
    for (const GridStreet& street : line.Streets) {
        if (line.LayBy && line.LayBy->Street.From == street.From)
            std::ranges::copy(StreetFittings::ReserveLayBy(*line.LayBy), std::back_inserter(streets));
        else if (!street.From->externalLanes.empty()) streets.push_back(street.From->externalLanes.back().paths[0].Get());
    }
    TrafficPublicRoute& route = AddLine(city, line.Name, line.Model, line.Vehicles, streets);
    if (!line.HasRails) return;
    route.trafficPublicType = TrafficPublicType::Train;
    route.LayRails();
}

void AddRailway(CityBuilder& city, const CityGrid& grid, int trains) {
    const std::optional<GridStreet> border = grid.StreetBetween({0, 0}, {1, 0});
    const float toKerb = border ? border->From->CalculatedRouteWidth() : 0;
    const Vec3 corner(toKerb, 0, toKerb);
    const std::vector<Path*> ring =
        Railway::LayRing(city, grid.PositionOf({0, 0}) - corner, grid.PositionOf(grid.Size() - 1) + corner);
    TrafficPublicRoute& line = AddLine(city, "Railway", TrainModel, trains, ring);
    line.trafficPublicType = TrafficPublicType::Train;
    line.preferedIntervalDistance = std::max(line.preferedIntervalDistance, 120.0f);  // for the wagons, and for a train to stop
}

// Without what the settings have switched off.
TransportPlan Allowed(TransportPlan plan, const GeneralSettingDataSimulation& on) {
    if (!on.TrafficSupport()) return {};
    if (!on.trafficPublicSupport) plan.Buses = plan.Trams = plan.Trains = 0;
    if (!on.RailMovementSupport()) plan.Trams = 0;
    if (!on.trainSupport) plan.Trains = 0;
    plan.HasCarPark &= on.trafficParkingSupport;
    return plan;
}

// Presets are shared with later loads, so the vehicles of lines join copies of them.
void AddVehicles(CityBuilder& city) {
    auto* pool = city.Find<TrafficEntityPoolBakerRef>();
    auto* hulls = city.Find<TrafficCarPoolGlobal>();
    if (!pool) return;
    for (Ref<TrafficCarPoolPreset>& preset : pool->presets) {
        const bool hullsDrive = preset && preset->trafficEntityType == EntityType::HybridEntityScenePhysics;
        auto* vehicles =
            Assets::Load<TrafficCarPoolPreset>(hullsDrive ? "City/Transport/HybridVehicles" : "City/Transport/Vehicles");
        if (!preset || !vehicles) continue;
        auto& all = Assets::Create<TrafficCarPoolPreset>(preset->Name());
        all.trafficEntityType = preset->trafficEntityType;
        all.prefabDatas = preset->Cars();
        for (const CarPrefabPair& vehicle : vehicles->Cars()) {
            if (pool->vehicleDataCollection && pool->vehicleDataCollection->GetCarModelIndexByID(vehicle.ID()) >= 0)
                all.AddEntry(vehicle.ID(), vehicle, /*allowOverride=*/false);
        }
        preset = all;
        if (hulls) hulls->SetPreset(all);
    }
}

bool HasWagons(const CityBuilder& city, const TrafficPublicRoute& line) {
    const auto* pool = city.Find<TrafficEntityPoolBakerRef>();
    for (const Ref<TrafficCarPoolPreset>& preset : pool ? pool->presets : std::vector<Ref<TrafficCarPoolPreset>>()) {
        for (const CarPrefabPair& vehicle : preset ? preset->Cars() : std::vector<CarPrefabPair>()) {
            if (pool->vehicleDataCollection->GetCarModelIndexByID(vehicle.ID()) == line.Model())
                return vehicle.EntityPrefab->Get<TrafficParentWagonAuthoring>() != nullptr;
        }
    }
    return false;
}

// The lines that a designer has laid. The plan's own are left out by Allowed(). A train also runs in streets.
void LeaveOutTramsAndTrains(const CityBuilder& city) {
    const GeneralSettingDataSimulation& on = city.Settings();
    for (TrafficPublicRoute* line : city.SubScene().GetAllInChildren<TrafficPublicRoute>()) {
        if (line->trafficPublicType != TrafficPublicType::Train || line->routes.empty()) continue;
        const bool isForTrains = HasWagons(city, *line);
        if (isForTrains ? on.trainSupport : on.RailMovementSupport()) continue;
        Log::Warning(
            "{} stays empty: this city has no {}. Buses can run there", line->Name(),
            isForTrains ? "trains, as its settings say" : "trams, as its settings say, or because it is a hybrid world");
        line->maxVehicleCount = 0;
    }
}

// On tracks or in streets.
std::vector<TrafficNode*> FindStops(const CityBuilder& city, bool onTracks) {
    if (!city.Find<TrafficPublicRoute>()) return {};
    std::vector<TrafficNode*> stops = city.SubScene().GetAllInChildren<TrafficNode>();
    std::erase_if(stops, [&](const TrafficNode* node) {
        return !IsStop(node) || !node->HasAtleastOneLane() || IsTrack(*node->lanes[0].paths[0]) != onTracks;
    });
    return stops;
}

}  // namespace

TransportPlan CountLineVehicles(const CityBuilder& city) {
    TransportPlan count;
    for (const TrafficPublicRoute* line : city.SubScene().GetAllInChildren<TrafficPublicRoute>()) {
        for (auto& [model, vehicles] :
             {std::pair(BusModel, &count.Buses), {TramModel, &count.Trams}, {TrainModel, &count.Trains}})
            if (line->vehicle == model) *vehicles += line->maxVehicleCount;
    }
    return count;
}

// After all other parts that put segments into streets: it connects the roads.
CITY_ROADS_PART(Lines, 900) {
    constexpr int SmallestGrid = 4;
    const TransportPlan wanted = Allowed(plan.Transport, city.Settings());
    if (!city.HasLaidGrid()) return;
    if (std::min(plan.Roads.Columns, plan.Roads.Rows) < SmallestGrid) {
        if (wanted.Buses + wanted.Trams + wanted.Trains > 0)
            Log::Detail("No buses, trams or trains run: lines need {0} x {0} crossings", SmallestGrid);
        return;
    }
    const CityGrid grid(city.Roads(), plan.Roads);
    std::vector<StreetLine> lines = PlanLines(grid, wanted);
    if (const auto street = wanted.HasCarPark ? FindStreetForCarPark(grid, lines) : std::nullopt)
        StreetFittings::AddCarPark(city.Roads(), *street);
    for (StreetLine& line : lines) AddStops(city.Roads(), line);
    if (!lines.empty()) city.Roads().ConnectSegments();
    for (const StreetLine& line : lines) Lay(city, line);
    if (wanted.Trains > 0) AddRailway(city, grid, wanted.Trains);
}

CITY_PART(Transport, 25) {
    const auto* traffic = city.Find<TrafficSettings>();
    city.AddConfig<TrafficRailConfigAuthoring>([&](auto& rails) {
        // A tram follows the tight bends of a crossing closely.
        rails.RotationLerpSpeed = 8;
        rails.LateralSpeed = 1;
        rails.Acceleration = 1.2f;  // of a loaded train; trams start like cars
        // Trains of the hybrid world brake by this value, the others as cars do.
        if (traffic && traffic->trafficCarSettingsConfig) rails.BrakePower = traffic->trafficCarSettingsConfig->BrakePower;
    });
    city.AddConfig<TrafficPublicSpawnerSettingsAuthoring>();
    city.AddInitializer<TransportInitializer>();
    if (city.Find<TrafficPublicRoute>()) AddVehicles(city);
    LeaveOutTramsAndTrains(city);
    // The stations of the hybrid world refer to the lanes of their stops.
    if (city.Find<TrainStation>()) city.Find<EntityBindingConfigAuthoring>()->bindingAvailable = true;
    if (plan.People == 0 || !city.HasLaidGrid()) return;  // a designer's tracks bring their own places
    for (TrafficNode* station : FindStops(city, /*onTracks=*/true)) Railway::AddPlacesToWait(city, *station);
}

// Above the place where people wait. In a city without people it takes a spot of its own.
CITY_PART(Shelters, 60) {
    constexpr float Room = 8;  // metres around a shelter
    std::vector<TrafficNode*> stops = FindStops(city, /*onTracks=*/false);
    std::ranges::copy(FindStops(city, /*onTracks=*/true), std::back_inserter(stops));
    const SceneObject* shelter = Assets::LoadTemplate("Props/Shelter");
    if (stops.empty() || !shelter) return;
    const std::vector<PedestrianNode*> places = city.SubScene().GetAllInChildren<PedestrianNode>();
    std::vector<MeshRenderer*> shelters = city.Root().GetAllInChildren<MeshRenderer>();  // a designer's own, and platforms
    const auto isPlatform = [](const MeshRenderer* renderer) { return renderer->mesh == "Station"; };
    std::erase_if(shelters, [&](const MeshRenderer* renderer) { return renderer->mesh != "Shelter" && !isPlatform(renderer); });
    for (const TrafficNode* stop : stops) {
        const auto waiting = std::ranges::find_if(places, [&](const PedestrianNode* place) {
            return place->pedestrianNodeType == PedestrianNodeType::TrafficPublicStopStation &&
                   place->connectedTrafficNode == stop;
        });
        const Vec3 lane = TrafficNodeExtension::GetRightSidePoint(*stop, stop->laneCount - 1);
        const std::optional<Spot> spot = waiting != places.end()
                                             ? Spot{(*waiting)->Owner().Position(), (*waiting)->Owner().Rotation()}
                                             : city.TakeSpot({.Size = {5, 1.5f}, .Near = lane, .Within = 12});
        const auto isThere = [&](const MeshRenderer* own) {
            const Vec3 place = isPlatform(own) ? stop->Owner().Position() : spot->Position;
            return Distance(own->Owner().Position(), place) < Room;
        };
        if (!spot || std::ranges::any_of(shelters, isThere)) continue;
        city.Stage().Copy(*shelter, &city.SubScene()).SetPositionAndRotation(spot->Position, spot->Rotation);
    }
}

}  // namespace city
