/*
 * Gathers what a run measured into one flat JSON object. Save sorts the frame times in place,
 * derives the median, the 99th percentile and the total from them, and lets each part add its own
 * figures for that total. A missing value becomes null rather than being left out.
 */
#include "engine/play/loop/Figures.h"

#include "engine/base/Json.h"
#include "engine/base/Memory.h"
#include "engine/base/OutputFile.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace engine {

namespace {

// Expects ascending order and takes an entry that exists, with the index rounded down: of 200
// frames, 99 percent gives 199 * 99 / 100 = 197.
std::optional<double> PercentileInMilliseconds(const std::vector<float>& sorted, size_t percent) {
    return sorted.empty() ? std::nullopt : std::optional(1000.0 * sorted[(sorted.size() - 1) * percent / 100]);
}

Json ValueOf(const Figure& figure) {
    // JSON knows neither infinity nor NaN, so these become null like a missing value.
    if (!figure.Value || !std::isfinite(*figure.Value)) return {};
    if (figure.Decimals == 0) return std::llround(*figure.Value);
    const double scale = std::pow(10.0, figure.Decimals);
    // With 3 decimals, 16.66667 becomes 16667 / 1000 = 16.667.
    return std::round(*figure.Value * scale) / scale;
}

}  // namespace

void Figures::Save(const std::string& path, std::span<const std::unique_ptr<RunPart>> parts) {
    std::ranges::sort(frames_);
    Json all = Json::Object();
    const auto add = [&](const Figure& figure) { all.Set(figure.Name, ValueOf(figure)); };
    const ResidentMemory memory = MeasureMemory();
    add({"start_s", start_, 2});
    add({"memory_mb", memory.Now / 1e6});
    add({"memory_mb_peak", memory.Peak / 1e6});
    add({"frames", frames_.size()});
    add({"frame_ms_median", PercentileInMilliseconds(frames_, 50), 3});
    add({"frame_ms_p99", PercentileInMilliseconds(frames_, 99), 3});
    const double seconds = std::accumulate(frames_.begin(), frames_.end(), 0.0);
    for (const auto& part : parts) std::ranges::for_each(part->Figures(seconds), add);
    World* world = World::FindDefault();
    // Written as text, because many readers of JSON hold numbers as doubles, which are exact only
    // up to 2^53.
    all.Set("hash", world ? Json(fmt::format("{:016x}", WorldHash::Of(world->Entities()).Total)) : Json());

    const std::string text = all.Write(Json::Layout::Indented) + "\n";
    if (path == "-") fmt::print("{}", text);  // main checks that it has arrived
    else OutputFile::Write(path, text);
}

}  // namespace engine
