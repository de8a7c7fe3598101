/*
 * Writes what the player mixes to a 16-bit stereo WAV file. The constructor writes a header for
 * zero samples and opens a sink, which appends each block and counts its bytes. Finish closes the
 * sink first and then writes the header again with the final sizes.
 */
#include "engine/audio/AudioRecording.h"

#include "engine/audio/AudioPlayer.h"
#include "engine/base/Log.h"

namespace engine {

namespace {

struct WavHeader {
    char Riff[4] = {'R', 'I', 'F', 'F'};
    uint32_t RestSize = 0;
    char Wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    uint32_t FormatSize = 16;
    uint16_t Pcm = 1, Channels = 2;
    uint32_t Rate = SampleRate, BytesASecond = 4 * SampleRate;
    uint16_t BytesAFrame = 4, Bits = 16;
    char Data[4] = {'d', 'a', 't', 'a'};
    uint32_t DataSize = 0;
};
// The struct goes to the file as raw bytes, so padding or another byte order would spoil it.
static_assert(sizeof(WavHeader) == 44 && std::endian::native == std::endian::little);

constexpr uint64_t MostBytes = UINT32_MAX - sizeof(WavHeader);  // some six hours

}  // namespace

AudioRecording::AudioRecording(std::string path) : path_(std::move(path)), file_(path_, std::ios::binary) {
    if (!file_) throw std::runtime_error(fmt::format("{} cannot be written", path_));
    WriteHeader();
    AudioPlayer::Current().OpenSink([this](std::span<const int16_t> samples) {
        // The failed state turns later writes into nothing, so no smaller block can follow the one
        // left out.
        if (bytes_ + samples.size_bytes() > MostBytes) return file_.setstate(std::ios::failbit);
        file_.write(reinterpret_cast<const char*>(samples.data()), static_cast<std::streamsize>(samples.size_bytes()));
        bytes_ += samples.size_bytes();
    });
}

void AudioRecording::WriteHeader() {
    const WavHeader header{.RestSize = static_cast<uint32_t>(bytes_ + sizeof(WavHeader) - 8),
                           .DataSize = static_cast<uint32_t>(bytes_)};
    file_.seekp(0).write(reinterpret_cast<const char*>(&header), sizeof(header));
}

bool AudioRecording::Finish() {
    if (!file_.is_open()) return file_.good();
    AudioPlayer::Current().CloseOutput();
    const std::ios::iostate before = file_.rdstate();
    // A failed stream would neither seek nor write. Its state is set aside for the header and
    // added back after closing, so this call and later ones return false.
    file_.clear();
    WriteHeader();
    file_.close();
    file_.setstate(before);
    if (!file_) Log::Error("{} is not whole: the disk is full, or the recording is longer than a WAV file can be", path_);
    return file_.good();
}

}  // namespace engine
