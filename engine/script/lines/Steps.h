#pragma once

#include <functional>
#include <string>
#include <vector>

// A line of a script is a few steps. Each is tried between two frames, again and again, until it has done its work.
namespace engine::script {

struct Outcome {
    enum Kind : uint8_t {
        Done,     // the next step follows at once
        Acted,    // the next step follows after a frame, which sees what this one did
        Busy,     // it takes its time
        Blocked,  // it waits for something, but not for ever
        Failed,
    };
    Outcome(Kind kind, std::string why = {}) : Is(kind), Why(std::move(why)) {}
    Kind Is;
    std::string Why;  // it is blocked, or has failed
};

struct Attempt {
    double Waited;  // seconds since the step before ended
    const std::function<bool(const std::string&)>& SavePicture;
};

using Step = std::function<Outcome(const Attempt&)>;
using Steps = std::vector<Step>;

// A step that cannot fail.
inline Step Act(std::function<void()> work) {
    return [work = std::move(work)](const Attempt&) {
        work();
        return Outcome::Acted;
    };
}

}  // namespace engine::script
