#include "engine/play/loop/Figures.h"

#include "engine/base/OutputFile.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"

#include <fmt/core.h>

#include <algorithm>
#include <numeric>

namespace engine {

namespace {

std::optional<double> PercentileInMilliseconds(const std::vector<float>& sorted, size_t percent) {
    return sorted.empty() ? std::nullopt : std::optional(1000.0 * sorted[(sorted.size() - 1) * percent / 100]);
}

std::string LineOf(const Figure& figure) {
    const std::string value = figure.Value ? fmt::format("{:.{}f}", *figure.Value, figure.Decimals) : "null";
    return fmt::format("  \"{}\": {},\n", figure.Name, value);
}

}  // namespace

void Figures::Save(const std::string& path, std::span<const std::unique_ptr<RunPart>> parts) {
    std::ranges::sort(frames_);
    std::string text = "{\n" + LineOf({"frames", frames_.size()}) +
                       LineOf({"frame_ms_median", PercentileInMilliseconds(frames_, 50), 3}) +
                       LineOf({"frame_ms_p99", PercentileInMilliseconds(frames_, 99), 3});
    const double seconds = std::accumulate(frames_.begin(), frames_.end(), 0.0);
    for (const auto& part : parts) {
        for (const Figure& figure : part->Figures(seconds)) text += LineOf(figure);
    }
    World* world = World::FindDefault();
    text += fmt::format("  \"hash\": {}\n}}\n",
                        world ? fmt::format("\"{:016x}\"", WorldHash::Of(world->Entities()).Total) : "null");

    if (path == "-") fmt::print("{}", text);  // main checks that it has arrived
    else OutputFile::Write(path, text);
}

}  // namespace engine
