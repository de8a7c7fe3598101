#include "engine/base/Memory.h"

#include <fmt/core.h>
#include <sys/resource.h>

#include <algorithm>
#include <cmath>
#include <fstream>

namespace engine {

namespace {

// What the machine has free, and the limits of the process and of its container.
double AvailableBytes() {
    double least = INFINITY, value = 0;
    std::ifstream machine("/proc/meminfo");
    for (std::string word; machine >> word;)
        if (word == "MemAvailable:" && machine >> value) least = value * 1024;
    if (std::ifstream("/sys/fs/cgroup/memory.max") >> value) least = std::min(least, value);
    if (rlimit limit; getrlimit(RLIMIT_AS, &limit) == 0) least = std::min(least, static_cast<double>(limit.rlim_cur));
    return least;
}

}  // namespace

void ExpectMemory(double bytes, std::string_view forWhat) {
    constexpr double Gigabyte = 1e9;
    if (const double available = AvailableBytes(); bytes > available)
        throw std::runtime_error(fmt::format("Not enough memory for {}: about {:.1f} GB are needed, and {:.1f} GB are free",
                                             forWhat, bytes / Gigabyte, available / Gigabyte));
}

}  // namespace engine
