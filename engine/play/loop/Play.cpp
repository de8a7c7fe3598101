// The one loop of the game.
#include "engine/play/Play.h"

#include "engine/base/Commands.h"
#include "engine/base/Guarded.h"
#include "engine/base/OutputFile.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/base/Screen.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/play/Viewer.h"
#include "engine/play/loop/EndSignals.h"
#include "engine/play/loop/Figures.h"
#include "engine/play/loop/PlayOptions.h"
#include "engine/play/loop/ProgressLine.h"
#include "engine/play/loop/ScriptFile.h"
#include "engine/render/DrawingQuality.h"
#include "engine/scene/Application.h"
#include "engine/scene/Scenes.h"
#include "engine/script/Script.h"
#include "engine/storage/PlayerSettings.h"
#include "engine/storage/Preferences.h"

#include <csignal>
#include <filesystem>
#include <thread>

namespace engine {

namespace {

using namespace std::chrono_literals;
using Time = std::chrono::steady_clock;
using Duration = std::chrono::duration<double>;
using Parts = std::vector<std::unique_ptr<RunPart>>;

constexpr float FixedFrame = Script::FrameSeconds;

// An empty name means the start menu. A name without a scene file is refused with a list of those
// that open alone, and so is the loading screen.
std::string PathOfScene(const std::string& name) {
    const std::string path = name.empty() ? Scenes::PathAt(Scenes::StartMenu) : Scenes::PathOfTyped(name);
    // The loading screen would wait for a load that nobody has asked for.
    if (Scenes::HasFile(path) && path != Scenes::PathAt(Scenes::LoadingScreen)) return path;
    std::string names;
    for (int i = 0; i < Scenes::Count(); ++i) names += Scenes::OpensAlone(i) ? Scenes::NameAt(i) + ", " : "";
    if (names.empty()) {
        throw std::runtime_error(fmt::format("{} has neither a scene \"{}\" nor a list of scenes",
                                             std::filesystem::absolute(Assets::Root()).string(), name));
    }
    throw UsageError(fmt::format("--scene takes {}or a path in {}/, not \"{}\"", names, Assets::Root(), name));
}

// As a member of Run it is created after the stage and the loop and disposed of before them, also
// when an exception ends the run.
struct DefaultWorld {
    DefaultWorld() { World::CreateDefault(); }
    ~DefaultWorld() { World::DisposeDefault(); }
};

// Carries one run from the script's first lines to the parts' Finish. It holds only references to
// the options, parts, viewer and signals, so Play has to keep these alive longer.
class Run {
public:
    Run(const PlayOptions& options, const Parts& parts, Viewer& viewer, std::optional<EndSignals>& signals)
        : options_(options), parts_(parts), viewer_(viewer), signals_(signals) {}

    // Gives 1 when the script or the start fails, and then Finish is skipped. A run cut short
    // gives 128 plus the signal's number: 130 after Ctrl-C, which is signal 2. SIGTERM gives 143
    // with --seconds or a script, otherwise 0.
    int ToItsEnd() {
        if (options_.Plan.IsScripted && !OpenScript()) return 1;
        Load();
        if (!Start()) return 1;
        figures_.SetStart(Duration(Time::now() - begin_).count());
        Loop();
        Finish();
        // A server is meant to be ended by a signal; anything else was cut short, and says so as shells do.
        const bool wasCutShort = signal_ == SIGINT || (signal_ && (options_.Seconds || script_));
        return wasCutShort ? 128 + *signal_ : 0;
    }

private:
    // Comes before Load, so a script that has failed by now costs no loading. Of a pipe only what
    // has already come is read here; StepScript fetches the rest.
    bool OpenScript() {
        file_.emplace(options_.Script);
        script_.emplace(file_->Name(), file_->Read(0ms));
        if (options_.Plan.IsRealTime) script_->Patience = 30;  // for other programs, which may be slow
        script_->SavePicture = [this](const std::string& file) { return viewer_.SavePicture(file); };
        return !script_->HasFailed();
    }

    // The path is looked up first, so that a wrong name throws before any part begins its work. An
    // editing run opens no scene, but the parts' hooks run all the same.
    void Load() {
        const std::string path = options_.Plan.IsEditing ? "" : PathOfScene(options_.Plan.Scene);
        for (const auto& part : parts_) part->BeforeLoad(options_.Plan);
        if (!path.empty() && !stage_.LoadScene(path))
            throw std::runtime_error(fmt::format("The scene \"{}\" cannot be opened", path));
        for (const auto& part : parts_) part->AfterLoad();
    }

    // Plays frames of fixed length until no part is starting, for at most 60 s of the stage's
    // unscaled time. They go to the loop directly, so they count neither in played_ nor in the
    // figures.
    bool Start() {
        constexpr double Longest = 60;
        const auto isStarting = [&] { return std::ranges::any_of(parts_, &RunPart::IsStarting); };
        while (isStarting() && stage_.Time.Now().UnscaledElapsed < Longest) loop_.Frame(FixedFrame);
        if (isStarting()) {
            Log::Error("The scene has not started after {} s", Longest);
            return false;
        }
        for (const auto& part : parts_) part->AfterStart();
        return true;
    }

    void Loop() {
        // From here on signals are only noted. During the load and the start they still have their
        // usual effect.
        EndSignals& signals = signals_.emplace();
        ProgressLine progress(options_.Seconds.value_or(0));
        const Application& application = Application::Current();
        for (Time::time_point last = Time::now(); !IsTimeUp();) {
            const Duration real = Time::now() - last;
            // Moves on to the start of this turn without a second look at the clock, so that no
            // time is lost between turns. Work and sleep are both measured from here.
            last += std::chrono::duration_cast<Time::duration>(real);
            const float seconds = options_.Plan.IsRealTime ? static_cast<float>(real.count()) : FixedFrame;

            Listen(signals);
            if (application.IsQuitting()) break;
            // A long frame counts no more than for the game, or a line would give up on what had no time to happen.
            const Turn turn = script_ ? StepScript(std::min(seconds, stage_.Time.LongestFrame)) : Turn::Frame;
            if (turn == Turn::End) break;
            if (turn == Turn::Frame) Frame(seconds);
            if (!application.IsPaused()) viewer_.Show();
            if (turn == Turn::Frame) Count(Time::now() - last, progress);
            // Counted from the turn's start, so the work is part of the interval: at 60 frames a
            // second, 5 ms of work leave some 11.7 ms of sleep. A turn that is late doesn't sleep.
            if (const std::optional<int> rate = HighestFrameRate()) std::this_thread::sleep_until(last + Duration(1.0 / *rate));
        }
    }

    // Half a frame of tolerance keeps a sum that is a hair too small from costing an extra frame:
    // at 1/60 s each, 60 s are up after 3600 frames. With 0 s none is played.
    bool IsTimeUp() const { return options_.Seconds && played_ + FixedFrame / 2 >= *options_.Seconds; }

    // A signal takes the same way out as the game's own quit, so that Finish still saves. It is
    // remembered for the exit code.
    void Listen(EndSignals& signals) {
        viewer_.Poll();
        if (const std::optional<int> signal = signals.Take()) {
            signal_ = signal;
            Application::Current().Quit();
        }
    }

    enum class Turn : uint8_t { Frame, StandStill, End };

    // While the next line has not come the game stands still, unless it runs in real time.
    Turn StepScript(float seconds) {
        Script::State state = script_->Step(seconds);
        // Done alone doesn't end the run; the file must have ended, too. The wait of at most 50 ms
        // lets Loop look after the window and the signals between two lines.
        while (state == Script::State::Done && !file_->HasEnded()) {
            const std::string lines = file_->Read(options_.Plan.IsRealTime ? 0ms : 50ms);
            // Also reached when the file has just ended without another line. The next turn then
            // finds HasEnded and ends the run.
            if (lines.empty()) return options_.Plan.IsRealTime ? Turn::Frame : Turn::StandStill;
            script_->Add(lines);
            state = script_->Step(seconds);
        }
        return state == Script::State::Running ? Turn::Frame : Turn::End;
    }

    void Frame(float seconds) {
        loop_.Frame(seconds);
        played_ += seconds;
    }

    void Count(Duration work, ProgressLine& progress) {
        if (options_.Figures) figures_.AddFrame(work.count());
        for (const auto& part : parts_) part->AfterFrame();
        if (!options_.Seconds || viewer_.IsOpen() || !progress.IsDue()) return;
        std::string more;
        for (const auto& part : parts_) {
            if (const std::string words = part->Progress(); !words.empty()) more += ", " + words;
        }
        progress.Show(played_, more);
    }

    // None for a run that goes as fast as it can, and for a player's window, which waits for its display.
    std::optional<int> HighestFrameRate() const {
        constexpr int Usual = 60;
        const RunPlan& plan = options_.Plan;
        const Application& application = Application::Current();
        if (!plan.IsRealTime) return plan.HasWindow ? std::optional(Usual) : std::nullopt;
        if (application.TargetFrameRate > 0) return application.TargetFrameRate;
        // While the game is paused, Loop doesn't call Show, so nothing would wait for the display
        // and the loop would spin without this rate.
        return plan.HasWindow && !application.IsPaused() ? std::nullopt : std::optional(Usual);
    }

    // The order matters: the figures ask the parts before these finish, and the picture is taken
    // before listeners to the quit can change the scene.
    void Finish() {
        if (script_ && !signal_) script_->Interrupt(IsTimeUp() ? "the time of --seconds is up" : "the game has ended");
        if (options_.Figures) figures_.Save(*options_.Figures, parts_);
        if (!options_.Picture.empty()) viewer_.SavePicture(options_.Picture);
        RunGuarded("A listener to the quit", [] { Application::Current().OnQuit(); });
        for (const auto& part : parts_) part->Finish();
    }

    // Declared first, so that the time to the first frame includes the making of the stage, the
    // loop and the world.
    const Time::time_point begin_ = Time::now();
    const PlayOptions& options_;
    const Parts& parts_;
    Viewer& viewer_;
    std::optional<EndSignals>& signals_;
    Stage stage_{options_.Plan.IsEditing ? StageMode::Editing : StageMode::Playing};
    FrameLoop loop_{stage_};
    DefaultWorld world_;
    std::optional<ScriptFile> file_;
    std::optional<Script> script_;
    Figures figures_;
    double played_ = 0;  // seconds since the scene had started
    std::optional<int> signal_;
};

// A long run must not end in vain.
void TryOutputs(const PlayOptions& options, const Viewer& viewer) {
    if (options.Figures && options.Figures != "-") OutputFile::ExpectWritable(*options.Figures);
    if (options.Picture.empty()) return;
    OutputFile::ExpectWritable(options.Picture);
    if (!viewer.IsOpen()) Viewer::ExpectHidden();
}

void TryToOpen(Viewer& viewer) {
    try {
        viewer.Open("A living city");
    } catch (const std::runtime_error& error) {
        Log::Information("{}\nSo the game runs without a window.", error.what());
    }
}

void ShowAsBefore() {
    using namespace PlayerSettings;
    Screen::SetFullScreen(FullScreen.Get());
    if (Preferences::Has(QualityLevel.Key)) DrawingQuality::SetLevel(QualityLevel.Get());  // or else what suits the machine
}

// What is drawn by lot differs from run to run, but a script and a measurement repeat.
void Shuffle(const RunPlan& plan) {
    if (!plan.IsRealTime || plan.IsScripted) return;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    SharedRandom() = RandomGenerator::FromIndex(static_cast<uint32_t>(now.count()));
}

}  // namespace

// Options are read and leftovers refused before a window opens. Settle needs to know whether it
// did, and it leaves DataFolder set in every case. Outputs are tried before anything loads, and
// the preferences are applied only once their folder is known.
int Play(std::span<const std::string> arguments) {
    Options typed(arguments);
    PlayOptions options = PlayOptions::Read(typed);
    std::optional<EndSignals> signals;  // from the first frame until the parts have saved, so that no echo cuts that short
    Parts parts;
    for (const RunPartType* type : RunPartType::All()) parts.emplace_back(type->Make())->ReadOptions(typed, options.Plan);
    typed.ExpectNoMore();

    Viewer viewer;
    if (options.Plan.HasWindow) TryToOpen(viewer);
    options.Settle(viewer.IsOpen());
    TryOutputs(options, viewer);
    Peer::Current().SetDataFolder(*options.DataFolder);
    ShowAsBefore();
    Shuffle(options.Plan);
    return Run(options, parts, viewer, signals).ToItsEnd();
}

std::string PlayHelp() {
    std::string help = PlayOptions::Help();
    for (const RunPartType* type : RunPartType::All()) help += type->Help.empty() ? "" : fmt::format("\n{}", type->Help);
    return help;
}

}  // namespace engine
