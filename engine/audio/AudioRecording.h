#pragma once

#include <cstdint>
#include <fstream>
#include <string>

namespace engine {

// While it lives, what the current peer's player plays goes into a WAV file.
class AudioRecording {
public:
    explicit AudioRecording(std::string path);  // throws when the file cannot be made
    ~AudioRecording() { Finish(); }
    AudioRecording(const AudioRecording&) = delete;

    bool Finish();  // false, after a line in the log, when the file is not whole

private:
    void WriteHeader();

    std::string path_;
    std::ofstream file_;
    uint64_t bytes_ = 0;  // of samples
};

}  // namespace engine
