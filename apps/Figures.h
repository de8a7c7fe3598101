#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace city {

class CityRun;

// What a run has to tell, as JSON. A figure that was not measured is null.
class Figures {
public:
    void AddFrame(double milliseconds, int cars);
    // False, and a line in the log, when the file cannot be written. Without a path they go to standard output.
    bool Save(const CityRun& city, const std::string& path) const;

private:
    std::vector<double> frames_;  // milliseconds
    int64_t carUpdates_ = 0;
};

}  // namespace city
