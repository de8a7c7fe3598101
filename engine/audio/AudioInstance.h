#pragma once

#include <cstdint>

namespace engine {

// A handle of one playing of an event. Once that is gone it matches nothing, and calls with it are ignored.
struct AudioInstance {
    uint32_t Slot = 0;
    uint32_t Serial = 0;  // 0: no instance
    friend bool operator==(const AudioInstance&, const AudioInstance&) = default;
};

}  // namespace engine
