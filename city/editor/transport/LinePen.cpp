#include "city/editor/transport/LinePen.h"

#include "city/road/TrafficNode.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/transport/TrafficPublicAuthorings.h"
#include "city/vehicles/CarModel.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <fmt/ranges.h>

#include <ranges>

namespace city {

namespace {

// Vehicles appear out of view, so a line that one sees as a whole would get none.
bool IsWhollyInView(const TrafficRoute& line) {
    constexpr float Widest = 300;
    Vec3 low(INFINITY), high(-INFINITY);
    for (const Ref<Path>& path : line.routes) {
        low = glm::min(low, path->StartPosition());
        high = glm::max(high, path->StartPosition());
    }
    return Distance(low, high) < Widest;
}

// Lines may share some.
void LayAllRails(const Stage& stage) {
    for (TrafficPublicRoute* line : stage.FindAll<TrafficPublicRoute>())
        if (line->trafficPublicType == TrafficPublicType::Train) line->LayRails();
}

// The rails of a tram line go with it.
bool LayWithRails(TrafficPublicRoute& line) {
    if (line.trafficPublicType != TrafficPublicType::Train) return LayLine(line);
    line.TakeUpRails();
    const bool isLaid = LayLine(line);
    LayAllRails(line.GetStage());
    return isLaid;
}

void SetType(TrafficPublicRoute& line, TrafficPublicType type) {
    if (type == TrafficPublicType::Bus) line.TakeUpRails();
    line.trafficPublicType = type;
    LayAllRails(line.GetStage());
}

std::string NameOfVehicle(const TrafficPublicRoute& line) {
    return line.vehicle.empty() && line.vehicleDataCollection ? line.vehicleDataCollection->GetName(line.vehicleModel)
                                                              : line.vehicle;
}

// Those that take passengers.
std::vector<CarPrefabPair> VehiclesOf(const TrafficPublicRoute& line) {
    const VehicleDataCollection* models = line.vehicleDataCollection.Get();
    if (!models) return {};
    std::vector<CarPrefabPair> vehicles;
    if (auto* made = Assets::Load<TrafficCarPoolPreset>("City/Transport/Vehicles")) vehicles = made->Cars();
    for (const CarModel* car : models->carsIn.empty() ? std::vector<CarModel*>() : CarModel::AllIn(models->carsIn))
        if (car->Owner().Get<TrafficPublicEntityAuthoring>()) vehicles.push_back({.EntityPrefab = car->Owner()});
    std::erase_if(vehicles, [&](const CarPrefabPair& one) { return models->GetCarModelIndexByID(one.ID()) < 0; });
    return vehicles;
}

bool Lay(TrafficPublicRoute& line) {
    if (!LayWithRails(line)) return false;
    line.SpreadVehicles();
    const auto leadsToStop = [](const Ref<Path>& path) { return IsStop(path->connectedTrafficNode.Get()); };
    const auto stops = std::ranges::count_if(line.routes, leadsToStop);
    Log::Information("{}: {:.0f} m, {} stop{}", line.Name(), line.Length(), stops, stops == 1 ? "" : "s");
    return true;
}

}  // namespace

TrafficPublicRoute& LinePen::AddLine(Stage& stage) {
    const size_t number = stage.FindAll<TrafficPublicRoute>().size() + 1;
    auto& line = stage.Create(fmt::format("Line {}", number)).Add<TrafficPublicRoute>();
    line.maxVehicleCount = 2;
    return line;
}

void LinePen::RunTrams(TrafficPublicRoute& line, bool areTrams) {
    line.vehicle = areTrams ? "Tram" : "LineBus";
    SetType(line, areTrams ? TrafficPublicType::Train : TrafficPublicType::Bus);
}

void LinePen::AfterChange(TrafficPublicRoute& line, std::string_view field) {
    if (field == "trafficPublicType") return RunTrams(line, line.trafficPublicType == TrafficPublicType::Train);
    const std::vector<CarPrefabPair> vehicles = VehiclesOf(line);
    const auto vehicle = std::ranges::find(vehicles, NameOfVehicle(line), &CarPrefabPair::ID);
    if (vehicle == vehicles.end()) return;
    const bool isTram = HasAny(vehicle->TrafficGroup(), TrafficGroupType::Tram);
    const TrafficPublicType type = isTram ? TrafficPublicType::Train : TrafficPublicType::Bus;
    if (type != line.trafficPublicType) SetType(line, type);
}

void LinePen::BeginAnew(TrafficPublicRoute& line) {
    if (line.trafficPublicType == TrafficPublicType::Train) line.TakeUpRails();
    line.waymarks.clear();
    line.course.clear();
    line.ClearRoute();
    LayAllRails(line.GetStage());
    Begin(line);
}

void LinePen::Begin(TrafficPublicRoute& line) {
    line_ = line;
    if (line.vehicleDataCollection) return;
    line.vehicleDataCollection = Assets::Load<VehicleDataCollection>("City/Vehicles");
    if (line.vehicle.empty()) line.vehicle = "LineBus";
    AfterChange(line, "vehicle");
}

void LinePen::Click(Path* street, const Vec3& point) {
    if (!line_ || !street || street->wayPoints.size() < 2) return;
    line_->waymarks.push_back({point, TrafficRoute::Waymark::On(*street, point).Direction});
    if (line_->waymarks.size() == 1) line_->Owner().SetPosition(point);
    const std::vector<Vec3> course = std::exchange(line_->course, {});
    if (Lay(*line_)) {
        line_->ignoreCamera = IsWhollyInView(*line_);
        return;
    }
    // It stays as it was. The log says why.
    line_->waymarks.pop_back();
    line_->course = course;
    const LogCapture silence;
    LayWithRails(*line_);
}

void RememberCourses(const Stage& stage) {
    for (TrafficPublicRoute* line : stage.FindAll<TrafficPublicRoute>()) line->RememberCourse();
}

void MendLines(const Stage& stage) {
    for (TrafficPublicRoute* line : stage.FindAll<TrafficPublicRoute>()) {
        line->MoveWaymarks();
        if (line->waymarks.empty() || line->IsWhole()) continue;
        // An empty line is tried again after each change, and its failure was reported.
        std::optional<LogCapture> silence;
        if (line->routes.empty()) silence.emplace();
        Lay(*line);
    }
}

void WarnOfEmptyLines(const Stage& stage) {
    for (const TrafficPublicRoute* line : stage.FindAll<TrafficPublicRoute>()) {
        if (!line->routes.empty()) continue;
        Log::Warning(
            "{} {}", PathInScene(*line),
            line->waymarks.empty()
                ? "has no streets, and nothing runs there. Pick it and \"Lead it on\", or delete it."
                : "has lost a street, and nothing runs there. Join its streets to a ring, or pick it and \"Begin anew\".");
    }
}

void WarnOfVehicles(const Stage& stage) {
    for (const TrafficPublicRoute* line : stage.FindAll<TrafficPublicRoute>()) {
        if (!line->vehicleDataCollection || line->routes.empty()) continue;
        const std::vector<CarPrefabPair> fit = VehiclesOf(*line);
        const std::string name = NameOfVehicle(*line);
        if (std::ranges::count(fit, name, &CarPrefabPair::ID)) continue;
        Log::Warning("Nothing runs on {}: \"{}\" is no vehicle for passengers. Choose one of these: {}.", PathInScene(*line),
                     name, fmt::join(fit | std::views::transform(&CarPrefabPair::ID), ", "));
    }
}

}  // namespace city
