/*
 * Gathers the length and the car count of each frame, and at the end turns them into JSON together
 * with the traffic figures and a hash of the city's world. AddFrame must have been called for the
 * timed figures to have a value. Save changes nothing, so it can be repeated.
 */
#include "Figures.h"

#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "city/vehicles/Components.h"
#include "engine/base/OutputFile.h"
#include "engine/entities/Query.h"
#include "engine/entities/WorldHash.h"

#include <algorithm>
#include <numeric>

namespace city {

void Figures::AddFrame(double milliseconds, int cars) {
    frames_.push_back(milliseconds);
    carUpdates_ += cars;
}

bool Figures::Save(const CityRun& city, const std::string& path) const {
    std::vector<double> sorted = frames_;
    std::sort(sorted.begin(), sorted.end());
    // Takes an element that exists and rounds the index down: of 100 frames the median is number
    // 49 and the 99th percentile number 98, counted from 0.
    const auto percentile = [&](size_t percent) { return sorted.empty() ? 0 : sorted[(sorted.size() - 1) * percent / 100]; };
    const double seconds = std::accumulate(sorted.begin(), sorted.end(), 0.0) / 1000;
    const bool isTimed = seconds > 0;
    const TrafficFigures& traffic = city.Entities().Single<TrafficFigures>();

    std::string text = "{\n";
    const auto add = [&](std::string_view name, bool isMeasured, double value, int decimals = 0) {
        text += fmt::format("  \"{}\": {},\n", name, isMeasured ? fmt::format("{:.{}f}", value, decimals) : "null");
    };
    add("frames", true, static_cast<double>(frames_.size()));
    add("cars", true, Query<On<CarTag>>(city.Entities()).Count());
    // Without frames the division has no useful result, but isTimed is then false and null is
    // written instead.
    add("car_updates_per_second", isTimed, static_cast<double>(carUpdates_) / seconds);
    add("frame_ms_median", isTimed, percentile(50), 3);
    add("frame_ms_p99", isTimed, percentile(99), 3);
    add("distance_km", traffic.IsCounted, traffic.DistanceKm, 3);
    add("overlaps", traffic.IsCounted, traffic.Overlaps);
    add("red_light_runs", traffic.IsCounted, traffic.RedLightRuns);
    add("stuck", traffic.IsCounted, traffic.Stuck);
    add("removed_stuck", traffic.IsCounted, traffic.RemovedStuck);
    add("not_a_number", traffic.IsCounted, traffic.NotANumber);
    add("hardest_braking", traffic.IsCounted, traffic.HardestBraking, 2);
    // Must stay last: add ends its lines with a comma, while this one closes the object.
    text += fmt::format("  \"hash\": \"{:016x}\"\n}}\n", WorldHash::Of(city.Entities()).Total);

    if (!path.empty()) return OutputFile::Write(path, text);
    fmt::print("{}", text);  // main checks that it has arrived
    return true;
}

}  // namespace city
