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

// What the options say about the city. What they leave open stays as the scene's plan has it.
struct PlanOptions {
    std::optional<Int2> Grid;
    std::optional<int> Lanes, Street, Cars, Seed, Living, Visible;
    std::optional<std::string> Roads;
    std::optional<CullMethod> Cull;
    bool AllLives = false;  // unless `Living` says how far

    bool operator==(const PlanOptions&) const = default;
    void WriteInto(CityValues& plan) const;
};

// What a person wants to play or to measure.
struct PlayOptions {
    std::string Scene;
    PlanOptions Plan;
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
