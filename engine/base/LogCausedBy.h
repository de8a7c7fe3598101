#pragma once

#include "engine/base/Log.h"

namespace engine {

// What this thread logs while it lives was caused by a stranger, who must not fill the disk. Of each kind of line his address
// gets 20 at once and then two a minute, and the next one says how many were left out. A LogCapture takes them all.
class LogCausedBy {
public:
    explicit LogCausedBy(const std::string& address);  // which must outlive it
    ~LogCausedBy();
    LogCausedBy(const LogCausedBy&) = delete;
    LogCausedBy& operator=(const LogCausedBy&) = delete;

private:
    const std::string* outer_;
};

}  // namespace engine
