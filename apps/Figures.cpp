#include "Figures.h"

#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "city/vehicles/Components.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/WorldHash.h"

#include <algorithm>
#include <cstdio>
#include <numeric>

namespace city {

void Figures::AddFrame(double milliseconds, int cars) {
    frames_.push_back(milliseconds);
    carUpdates_ += cars;
}

bool Figures::Save(const CityRun& city, const std::string& path) {
    std::vector<double> sorted = frames_;
    std::sort(sorted.begin(), sorted.end());
    const auto of = [&](size_t percent) { return sorted.empty() ? 0 : sorted[(sorted.size() - 1) * percent / 100]; };
    const double seconds = std::accumulate(sorted.begin(), sorted.end(), 0.0) / 1000;

    const Query<On<CarTag>> cars(city.Entities());
    const TrafficFigures* counted = city.Entities().TrySingle<TrafficFigures>();
    const TrafficFigures traffic = counted ? *counted : TrafficFigures();
    const std::string text = fmt::format(
        "{{\n"
        "  \"frames\": {},\n"
        "  \"cars\": {},\n"
        "  \"car_updates_per_second\": {:.0f},\n"
        "  \"frame_ms_median\": {:.3f},\n"
        "  \"frame_ms_p99\": {:.3f},\n"
        "  \"distance_km\": {:.3f},\n"
        "  \"overlaps\": {},\n"
        "  \"red_light_runs\": {},\n"
        "  \"stuck\": {},\n"
        "  \"removed_stuck\": {},\n"
        "  \"not_a_number\": {},\n"
        "  \"hash\": \"{:016x}\"\n"
        "}}\n",
        frames_.size(), cars.Count(), seconds > 0 ? static_cast<double>(carUpdates_) / seconds : 0, of(50), of(99),
        traffic.DistanceKm, traffic.Overlaps, traffic.RedLightRuns, traffic.Stuck, traffic.RemovedStuck, traffic.NotANumber,
        WorldHash::Of(city.Entities()).Total);
    if (path == "-") return std::fputs(text.c_str(), stdout) >= 0;
    std::FILE* file = std::fopen(path.c_str(), "w");
    const bool isWritten = file && std::fputs(text.c_str(), file) >= 0;
    if ((file && std::fclose(file) != 0) || !isWritten) {
        Log::Error("The figures cannot be written to {}", path);
        return false;
    }
    return true;
}

}  // namespace city
