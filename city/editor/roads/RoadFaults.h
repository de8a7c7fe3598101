#pragma once

#include "city/City.h"
#include "engine/base/Log.h"

#include <optional>
#include <set>
#include <string>
#include <vector>

namespace engine {
class Stage;
}

namespace city {

class TrafficNode;

void TellOfOpenEnd(const TrafficNode& end);  // of a street or a corner
void WarnOfJunctionsWithoutStreets(const Stage& stage);

// What traffic could not cope with. A designer reads of a fault in the moment in which he makes it, and no second time before
// he saves.
class RoadFaults {
public:
    void LearnAll(const Stage& stage);  // unless it knows them
    void Forget() { known_.reset(); }   // another scene is there
    void TellNew(const Stage& stage);
    static void TellAll(const Stage& stage);
    // What was begun and leads nowhere yet. Everything begins like that, so it is only said when the scene is saved.
    static void TellUnfinished(const Stage& stage);

private:
    static std::vector<LogLine> Find(const Stage& stage);
    std::optional<std::set<std::string>> known_;
};

}  // namespace city
