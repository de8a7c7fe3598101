/*
 * Collects bytes from a file, pipe or terminal and hands them out as whole lines. What follows the
 * last line break stays in begun_ until a later Read completes it or the input ends.
 */
#include "engine/play/loop/ScriptFile.h"

#include <fcntl.h>
#include <fmt/core.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <stdexcept>

namespace engine {

// Standard input is duplicated, so that the destructor closes only its own descriptor.
ScriptFile::ScriptFile(const std::string& path)
    : name_(path == "-" ? "standard input" : path),
      file_(path == "-" ? ::fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 0) : ::open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
    if (file_ < 0) Fail();
    struct stat about;
    isWhole_ = ::fstat(file_, &about) == 0 && S_ISREG(about.st_mode);
}

ScriptFile::~ScriptFile() { ::close(file_); }

// Reads errno, so nothing may come between the failed call and this one.
void ScriptFile::Fail() const { throw std::runtime_error(fmt::format("{} cannot be read: {}", name_, std::strerror(errno))); }

std::string ScriptFile::Read(std::chrono::milliseconds patience) {
    constexpr size_t MostAtOnce = 1 << 20;  // bytes of a pipe, which may never end
    pollfd wanted{.fd = file_, .events = POLLIN};
    // Only the first poll waits; after that the loop takes what is ready.
    for (auto wait = static_cast<int>(patience.count()); !hasEnded_ && ::poll(&wanted, 1, wait) > 0; wait = 0) {
        char block[4096];
        const ssize_t count = ::read(file_, block, sizeof block);
        if (count < 0) Fail();
        begun_.append(block, count);
        hasEnded_ = count == 0;
        if (begun_.size() < MostAtOnce) continue;
        if (begun_.find('\n') == std::string::npos) throw std::runtime_error(fmt::format("{} holds no lines", name_));
        if (!isWhole_) break;
    }
    // Without a line break, rfind gives npos, and adding 1 makes it 0: no lines yet.
    const size_t end = hasEnded_ ? begun_.size() : begun_.rfind('\n') + 1;
    std::string lines = begun_.substr(0, end);
    begun_.erase(0, end);
    return lines;
}

}  // namespace engine
