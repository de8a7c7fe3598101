#include "city/editor/roads/RoadFaults.h"

#include "city/road/RoadParent.h"
#include "engine/scene/Stage.h"

#include <cctype>

namespace city {

// An object's number among those of its name changes when another one goes.
static std::string WithoutNumbers(const std::string& text) {
    std::string rest;
    bool isNumber = false;
    for (const char c : text) {
        isNumber = c == '#' || (isNumber && std::isdigit(static_cast<unsigned char>(c)));
        if (!isNumber) rest += c;
    }
    return rest;
}

void RoadFaults::TellAll(const Stage& stage) {
    for (const RoadParent* roads : stage.FindAll<RoadParent>()) {
        roads->WarnOfCrossings();
        roads->WarnOfTraps();
    }
}

std::vector<LogLine> RoadFaults::Find(const Stage& stage) {
    const LogCapture capture;
    TellAll(stage);
    return capture.Lines();
}

void RoadFaults::LearnAll(const Stage& stage) {
    if (known_) return;
    known_.emplace();
    for (const LogLine& line : Find(stage)) known_->insert(WithoutNumbers(line.Text));
}

void RoadFaults::TellNew(const Stage& stage) {
    std::set<std::string> found;
    for (const LogLine& line : Find(stage)) {
        const std::string text = WithoutNumbers(line.Text);
        if (!known_ || !known_->contains(text)) Log::Write(line.Level, line.Text);
        found.insert(text);
    }
    known_ = std::move(found);
}

}  // namespace city
