#include "engine/audio/AudioPlayer.h"
#include "engine/audio/AudioRecording.h"
#include "engine/base/Commands.h"
#include "engine/base/OutputFile.h"
#include "engine/base/RunPart.h"

namespace engine {
namespace {

// Where a run's sound goes: into a file when one is named, or else to the sound device when there is a window.
class Speakers : public RunPart {
public:
    ~Speakers() override { AudioPlayer::Current().CloseOutput(); }

    void ReadOptions(Options& options, RunPlan&) override { file_ = options.Text("--sound", ""); }
    void BeforeLoad(const RunPlan& plan) override {
        if (!file_.empty()) OutputFile::ExpectWritable(file_);
        else if (plan.HasWindow) AudioPlayer::Current().OpenDevice();
    }
    void AfterStart() override {
        if (!file_.empty()) recording_.emplace(file_);
    }
    void Finish() override { recording_.reset(); }

private:
    std::string file_;
    std::optional<AudioRecording> recording_;
};

}  // namespace

RUN_PART(Speakers, 50, "  --sound FILE        what would be heard, as WAV, in place of the sound device\n");

}  // namespace engine
