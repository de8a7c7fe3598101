#pragma once

#include "city/run/CityPlan.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace city {

// Where the camera stands at first.
struct StartView {
    enum class Kind : uint8_t { Crossing, Street, Above, Car, Given };
    Kind Is = Kind::Crossing;
    Vec3 Position{0, 0, 0};    // of a given one
    float Turn = 0, Down = 0;  // degrees
};

// What a person wants to play or to measure.
struct PlayOptions {
    CityPlan Plan;
    StartView View;
    bool Headless = false;
    bool Fast = false;             // without looking for mistakes of the traffic
    std::optional<int> Seconds;    // of the city's time
    std::string Figures, Picture;  // files; empty: standard output, and no picture
    Int2 Size{0, 0};               // of the picture
    std::optional<std::string> DataFolder;

    static const std::string_view Help;
    static PlayOptions Read(std::span<const std::string> arguments);  // throws a UsageError
};

}  // namespace city
