#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace city {

class CityRun;

// What a run has to tell, as programs read it.
class Figures {
public:
    void AddFrame(double milliseconds, int cars);
    // False, and a line in the log, when the file cannot be written. "-" is the terminal.
    bool Save(const CityRun& city, const std::string& path);

private:
    std::vector<double> frames_;  // milliseconds
    int64_t carUpdates_ = 0;
};

}  // namespace city
