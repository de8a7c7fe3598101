#pragma once

#include "engine/base/RunPart.h"

#include <string>
#include <vector>

namespace engine {

// What a run has to tell, as JSON. A figure that was not measured is null.
class Figures {
public:
    void SetStart(double seconds) { start_ = seconds; }  // that passed until the first frame
    void AddFrame(double seconds) { frames_.push_back(static_cast<float>(seconds)); }
    // "-" is standard output. A file that cannot be written is an error in the log.
    void Save(const std::string& path, std::span<const std::unique_ptr<RunPart>> parts);

private:
    std::optional<double> start_;
    std::vector<float> frames_;  // seconds
};

}  // namespace engine
