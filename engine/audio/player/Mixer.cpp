#include "engine/audio/player/Mixer.h"

#define AL_ALEXT_PROTOTYPES
#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <fcntl.h>
#include <unistd.h>

// The library only resamples, pans, ramps gains within one of its blocks, and limits the sum. Distance and Doppler shift are
// the player's, which needs them for sounds without a voice, too.
namespace engine {

namespace {

constexpr int SourceCount = 3 * AudioPlayer::MostVoices;  // those that fade hold theirs a little longer
constexpr float RampSeconds = 0.04f;
constexpr float SettleSeconds = 0.03f;  // a device mixes on its own thread, and must have seen a gain of 0 before the stop
constexpr float LeastRadius = 1;        // metres: what passes through the listener's head does not leap from ear to ear
constexpr float MostGain = 4;

struct Voice {
    ALuint Source = 0;
    std::optional<VoiceOrder> Order;  // none: it is free
    bool IsWanted = false;
    float Ramp = 0;
    float SecondsSilent = 0;
};

class LibraryMixer : public Mixer {
public:
    LibraryMixer(ALCdevice* device, ALCcontext* context, AudioPlayer::Sink sink)
        : device_(device), context_(context), sink_(std::move(sink)) {
        alcMakeContextCurrent(context_);
        alDistanceModel(AL_NONE);
        for (Voice& voice : voices_) {
            alGenSources(1, &voice.Source);
            alSourcei(voice.Source, AL_SOURCE_RELATIVE, AL_TRUE);
            alSourcef(voice.Source, AL_MAX_GAIN, MostGain);
        }
    }

    ~LibraryMixer() override {
        alcMakeContextCurrent(context_);
        for (const Voice& voice : voices_) alDeleteSources(1, &voice.Source);
        for (const auto& [clip, buffer] : buffers_) alDeleteBuffers(1, &buffer);
        alcMakeContextCurrent(nullptr);
        alcDestroyContext(context_);
        alcCloseDevice(device_);
    }

    void Play(std::span<const VoiceOrder> orders, float seconds) override {
        alcMakeContextCurrent(context_);  // each peer has its own
        for (Voice& voice : voices_) voice.IsWanted = false;
        for (const VoiceOrder& order : orders) {
            const auto continues = [&](const Voice& voice) { return voice.Order && voice.Order->Take == order.Take; };
            const auto known = std::ranges::find_if(voices_, continues);
            if (known != voices_.end()) Continue(*known, order, seconds);
            else Begin(order);
        }
        for (Voice& voice : voices_)
            if (voice.Order && !voice.IsWanted) Retire(voice, seconds);
        DropUnusedBuffers();
        if (sink_) Render(seconds);
    }

private:
    // Only the very beginning of a clip that is no loop is at rest. Anything else comes in from silence.
    void Begin(const VoiceOrder& order) {
        const auto free = std::ranges::find_if(voices_, [](const Voice& voice) { return !voice.Order; });
        if (free == voices_.end()) return;
        *free = {free->Source, order, /*IsWanted=*/true, order.Time == 0 && !order.Data->IsLoop() ? 1.0f : 0.0f};
        const auto last = static_cast<ALint>(order.Data->Samples().size()) - 1;
        alSourcei(free->Source, AL_BUFFER, static_cast<ALint>(BufferOf(order.Data)));
        alSourcei(free->Source, AL_SAMPLE_OFFSET, std::min(static_cast<ALint>(std::lround(order.Time * SampleRate)), last));
        Send(*free);
        alSourcePlay(free->Source);
    }

    static void Continue(Voice& voice, const VoiceOrder& order, float seconds) {
        voice = {voice.Source, order, /*IsWanted=*/true, std::min(voice.Ramp + seconds / RampSeconds, 1.0f)};
        Send(voice);
    }

    // It gives up its take, since its time is no longer that of the sound: a paused game stands still, a voice does not.
    static void Retire(Voice& voice, float seconds) {
        voice.Order->Take = 0;
        if (voice.SecondsSilent >= SettleSeconds) {
            alSourceStop(voice.Source);
            alSourcei(voice.Source, AL_BUFFER, 0);
            voice.Order.reset();
            return;
        }
        voice.Ramp = std::max(voice.Ramp - seconds / RampSeconds, 0.0f);
        if (voice.Ramp == 0) voice.SecondsSilent += seconds;
        Send(voice);
    }

    // A clip that is made as a loop does not end at rest, so even when it is played once it goes on until it has faded.
    static void Send(const Voice& voice) {
        const VoiceOrder& order = *voice.Order;
        alSourcei(voice.Source, AL_LOOPING, order.Loop || order.Data->IsLoop());
        alSourcef(voice.Source, AL_GAIN, std::min(order.Volume, MostGain) * voice.Ramp);
        alSourcef(voice.Source, AL_PITCH, order.Pitch);
        // As wide as it is far away, it is heard in both ears, 10 dB louder in the nearer one.
        alSourcef(voice.Source, AL_SOURCE_RADIUS, std::max(Length(order.Offset), LeastRadius));
        alSource3f(voice.Source, AL_POSITION, order.Offset.x, order.Offset.y, -order.Offset.z);  // the library looks along -z
    }

    ALuint BufferOf(const std::shared_ptr<const Clip>& clip) {
        ALuint& buffer = buffers_[clip];
        if (buffer != 0) return buffer;
        const std::span<const float> samples = clip->Samples();
        alGenBuffers(1, &buffer);
        alBufferData(buffer, AL_FORMAT_MONO_FLOAT32, samples.data(), static_cast<ALsizei>(samples.size_bytes()), SampleRate);
        return buffer;
    }

    void DropUnusedBuffers() {
        std::erase_if(buffers_, [](const auto& entry) {
            const bool isUnused = entry.first.use_count() == 1;
            if (isUnused) alDeleteBuffers(1, &entry.second);
            return isUnused;
        });
    }

    void Render(float seconds) {
        constexpr float FullScale = 32767, Headroom = 0.9f;  // the limiter lets the sum touch 1
        owedSamples_ += static_cast<double>(seconds) * SampleRate;
        const auto count = static_cast<size_t>(std::max(0L, std::lround(owedSamples_)));
        owedSamples_ -= static_cast<double>(count);
        if (count == 0) return;
        mixed_.resize(2 * count);
        samples_.resize(2 * count);
        alcRenderSamplesSOFT(device_, mixed_.data(), static_cast<ALCsizei>(count));
        std::ranges::transform(mixed_, samples_.begin(), [](float sample) {
            return static_cast<int16_t>(std::lrint(std::clamp(sample * Headroom, -1.0f, 1.0f) * FullScale));
        });
        sink_(samples_);
    }

    ALCdevice* device_;
    ALCcontext* context_;
    AudioPlayer::Sink sink_;  // none on a sound device
    std::array<Voice, SourceCount> voices_;
    std::unordered_map<std::shared_ptr<const Clip>, ALuint> buffers_;
    double owedSamples_ = 0;
    std::vector<float> mixed_;
    std::vector<int16_t> samples_;
};

std::unique_ptr<Mixer> Open(ALCdevice* device, std::vector<ALCint> attributes, AudioPlayer::Sink sink) {
    if (!device) return nullptr;
    attributes.insert(attributes.end(), {ALC_MONO_SOURCES, SourceCount, ALC_OUTPUT_LIMITER_SOFT, ALC_TRUE, 0});
    if (ALCcontext* context = alcCreateContext(device, attributes.data()))
        return std::make_unique<LibraryMixer>(device, context, std::move(sink));
    alcCloseDevice(device);
    return nullptr;
}

// While it lives, standard error leads nowhere. Without a device each driver below the library complains at length.
class QuietDrivers {
public:
    QuietDrivers() : kept_(dup(STDERR_FILENO)) {
        const int nowhere = open("/dev/null", O_WRONLY);
        if (nowhere < 0) return;
        if (kept_ >= 0) dup2(nowhere, STDERR_FILENO);
        close(nowhere);
    }
    ~QuietDrivers() {
        if (kept_ < 0) return;
        dup2(kept_, STDERR_FILENO);
        close(kept_);
    }
    QuietDrivers(const QuietDrivers&) = delete;

private:
    int kept_;
};

}  // namespace

std::unique_ptr<Mixer> Mixer::OnDevice() {
    constexpr int BlocksASecond = 100;  // more than frames, so that it follows each step of a ramp
    const QuietDrivers quiet;
    return Open(alcOpenDevice(nullptr), {ALC_FREQUENCY, SampleRate, ALC_REFRESH, BlocksASecond}, nullptr);
}

std::unique_ptr<Mixer> Mixer::Into(AudioPlayer::Sink sink) {
    const QuietDrivers quiet;
    return Open(alcLoopbackOpenDeviceSOFT(nullptr),
                {ALC_FREQUENCY, SampleRate, ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT, ALC_FORMAT_TYPE_SOFT, ALC_FLOAT_SOFT,
                 ALC_HRTF_SOFT, ALC_FALSE},
                std::move(sink));
}

}  // namespace engine
