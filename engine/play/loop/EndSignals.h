#pragma once

#include <optional>

namespace engine {

// While it lives, Ctrl-C and a polite kill are only noted. A process that has not looked at the note for a second does
// not survive the next signal.
class EndSignals {
public:
    EndSignals();
    ~EndSignals();
    EndSignals(const EndSignals&) = delete;

    std::optional<int> Take();  // the number of one that came since the last call
};

}  // namespace engine
