#include "engine/base/Memory.h"

#include <fmt/core.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <fstream>

namespace engine {

namespace {

// What the machine has free, and what the process has left of its own limit and of its container's.
double AvailableBytes() {
    double least = INFINITY, value = 0;
    std::ifstream machine("/proc/meminfo");
    for (std::string word; machine >> word;)
        if (word == "MemAvailable:" && machine >> value) least = value * 1024;

    const auto page = static_cast<double>(sysconf(_SC_PAGESIZE));
    double mappedPages = 0, residentPages = 0;
    std::ifstream("/proc/self/statm") >> mappedPages >> residentPages;
    if (std::ifstream("/sys/fs/cgroup/memory.max") >> value) least = std::min(least, value - residentPages * page);
    if (rlimit limit; getrlimit(RLIMIT_AS, &limit) == 0)
        least = std::min(least, static_cast<double>(limit.rlim_cur) - mappedPages * page);
    return std::max(least, 0.0);
}

}  // namespace

ResidentMemory MeasureMemory() {
    ResidentMemory memory;
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
        if (word == "VmRSS:" && status >> memory.Now) memory.Now *= 1024;
        if (word == "VmHWM:" && status >> memory.Peak) memory.Peak *= 1024;
    }
    return memory;
}

void ExpectMemory(double bytes, std::string_view forWhat) {
    constexpr double Gigabyte = 1e9;
    if (const double available = AvailableBytes(); bytes > available) {
        throw std::runtime_error(fmt::format("Not enough memory for {}: about {:.1f} GB are needed, and {:.1f} GB are free",
                                             forWhat, bytes / Gigabyte, available / Gigabyte));
    }
}

void PreferHugePages(void* data, size_t size) {
    constexpr uintptr_t HugePage = 2 << 20;
    const auto begin = (reinterpret_cast<uintptr_t>(data) + HugePage - 1) / HugePage * HugePage;
    const auto end = (reinterpret_cast<uintptr_t>(data) + size) / HugePage * HugePage;
    if (begin < end) madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

}  // namespace engine
