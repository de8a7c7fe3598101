#pragma once

#include "engine/base/RunPart.h"

#include <optional>
#include <string>
#include <string_view>

namespace engine {

// What the options say that hold for every scene.
struct PlayOptions {
    RunPlan Plan;
    bool WantsRealTime = false;
    std::optional<int> Seconds;
    std::string Script, Picture;         // files; empty: none
    std::optional<std::string> Figures;  // a file, or "-"
    std::optional<std::string> DataFolder;

    static std::string Help();
    static PlayOptions Read(Options& options);  // also sets the screen's size, the layers and the number of threads

    // Fills in the defaults, which depend on whether a window could be opened.
    void Settle(bool hasWindow);
};

}  // namespace engine
