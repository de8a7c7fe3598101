#pragma once

#include "city/run/CityPlan.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace city {

// What a person wants to play or to measure.
struct PlayOptions {
    CityPlan Plan;
    bool Headless = false;
    bool Fast = false;           // without looking for mistakes of the traffic
    std::optional<int> Seconds;  // of the city's time
    std::string View, Figures, Picture;
    Int2 Size{0, 0};  // of the picture

    static const std::string_view Help;
    static PlayOptions Read(std::span<const std::string> arguments);  // throws a UsageError
};

}  // namespace city
