#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "city/traffic/TrafficSettings.h"
#include "engine/entities/World.h"
#include "engine/scene/AssetCopy.h"
#include "engine/scene/FieldEditing.h"

#include <benchmark/benchmark.h>

// Each setting of traffic at both ends of its range, each switch the other way, and each choice: nobody may run a red light,
// touch another car, leave the road or get stuck, or the setting's help says so. Prints what was counted.
namespace city {

struct TrafficFiguresSystem;

namespace {

// The settings components and assets of traffic, as fields see them.
std::vector<std::pair<const TypeInfo*, void*>> SettingsOf(CityRun& city) {
    std::vector<std::pair<const TypeInfo*, void*>> all;
    for (SyncConfigBase* component : city.Stage().FindAll<SyncConfigBase>()) {
        const TypeInfo& type = component->Type();
        if (type.Name.starts_with("Traffic") && type.Name != "TrafficSettings")
            all.emplace_back(&type, static_cast<Component*>(component));
    }
    // Copies, since the assets are shared with later cities.
    auto& settings = *city.Stage().FindFirst<TrafficSettings>();
    settings.trafficCarSettingsConfig = CopyAsset(*settings.trafficCarSettingsConfig);
    for (SettingsAsset* asset : {static_cast<SettingsAsset*>(settings.trafficCarSettingsConfig.Get()),
                                 static_cast<SettingsAsset*>(settings.trafficCarSpawnerConfig.Get())})
        all.emplace_back(&asset->Type(), asset);
    return all;
}

struct Variant {
    std::string_view Owner;
    const engine::Field* Field;
    std::string Value;  // "least", "most", or as content writes it

    void ApplyTo(void* owner) const {
        void* value = Field->In(owner);
        if (Value == "least") Field->Type->Clamp(value, Field->Min, Field->Min);
        else if (Value == "most") Field->Type->Clamp(value, Field->Max, Field->Max);
        else FieldEditing::Parse(*Field->Type, value, Value, std::string(Field->Name));
    }
};

std::vector<Variant> AllVariants() {
    std::vector<Variant> all;
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Transport = {}});
    for (const auto& [type, owner] : SettingsOf(city)) {
        for (const Field& field : type->Fields()) {
            const std::string now = FieldEditing::TextOf(*field.Type, field.In(owner));
            for (const std::string_view choice : field.Type->Choices())
                if (!choice.empty() && choice != now) all.push_back({type->Name, &field, std::string(choice)});
            if (field.Type->What == FieldType::Kind::Bool)
                all.push_back({type->Name, &field, now == "true" ? "false" : "true"});
            if (!field.HasRange()) continue;
            all.push_back({type->Name, &field, "least"});
            all.push_back({type->Name, &field, "most"});
        }
    }
    return all;
}

void Drive(const Variant& variant, int minutes) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3, .Lanes = 2}, .ParkingStreets = 0.3f, .Cars = 90});
    std::string value;
    for (const auto& [type, owner] : SettingsOf(city)) {
        if (type->Name != variant.Owner) continue;
        variant.ApplyTo(owner);
        value = FieldEditing::TextOf(*variant.Field->Type, variant.Field->In(owner));
    }
    city.Start();
    World::Default().CreateSystem<TrafficFiguresSystem>();
    city.Run(60 * minutes, 1 / 20.0f);
    const TrafficFigures& figures = city.Entities().Single<TrafficFigures>();
    fmt::print(
        "{}{}.{} {}: {} touched, {} ran red, {} stuck, {} taken away, {} lost, {} off the road, {:.0f} km, {:.1f} m/s²\n",
        figures.Overlaps + figures.RedLightRuns + figures.Stuck + figures.RemovedStuck + figures.NotANumber + figures.OffRoad >
                0
            ? "! "
            : "  ",
        variant.Owner, variant.Field->Name, value, figures.Overlaps, figures.RedLightRuns, figures.Stuck, figures.RemovedStuck,
        figures.NotANumber, figures.OffRoad, figures.DistanceKm, static_cast<double>(figures.HardestBraking));
    std::fflush(stdout);
}

// Arguments: minutes for each, which share of them, of how many shares.
void SettingsAtTheirEnds(benchmark::State& state) {
    for (auto _ : state) {
        const std::vector<Variant> all = AllVariants();
        for (size_t i = state.range(1); i < all.size(); i += state.range(2)) Drive(all[i], static_cast<int>(state.range(0)));
    }
}
BENCHMARK(SettingsAtTheirEnds)->ArgsProduct({{2, 20}, {0, 1}, {2}})->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
