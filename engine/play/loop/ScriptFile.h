#pragma once

#include <chrono>
#include <string>

namespace engine {

// The lines of a script as they come, from a file or from standard input.
class ScriptFile {
public:
    explicit ScriptFile(const std::string& path);  // "-" is standard input; throws a std::runtime_error
    ~ScriptFile();
    ScriptFile(const ScriptFile&) = delete;

    const std::string& Name() const { return name_; }
    // The whole lines that have come: all of a file, so that none runs before the last one is checked. It waits so long at
    // most, and only while there is nothing to read.
    std::string Read(std::chrono::milliseconds patience);
    bool HasEnded() const { return hasEnded_; }

private:
    [[noreturn]] void Fail() const;

    std::string name_;
    int file_;
    bool isWhole_ = false;  // a file, and no pipe or terminal
    std::string begun_;     // a line without its end
    bool hasEnded_ = false;
};

}  // namespace engine
