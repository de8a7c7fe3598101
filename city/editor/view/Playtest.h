#pragma once

#include <sys/types.h>
#include <string>

namespace city {

// Plays a saved scene on foot, in a window and a process of its own, so that the editing view stays as it is.
class Playtest {
public:
    ~Playtest() { End(); }
    void Begin(const std::string& scene);  // in place of the one that still runs
    void End();

private:
    pid_t game_ = 0;
};

}  // namespace city
