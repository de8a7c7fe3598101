#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

class Options;

// What kind of run of the game this is.
struct RunPlan {
    std::string Scene;            // a name of the scene list, or a path in the content folder; empty: the start menu
    std::string UnattendedScene;  // takes the place of the start menu when there is neither a window nor a script
    bool HasWindow = false;
    bool IsDrawn = false;     // in a window, or perhaps for a picture
    bool IsRealTime = false;  // otherwise every frame is 1/60 s, however long it takes
    bool IsScripted = false;
    bool IsTyped = false;    // its script comes by standard input, and can't be played again
    bool IsEditing = false;  // the stage does not play, and the part that says so opens the scene itself
};

// One line of how a run went.
struct Figure {
    std::string_view Name;
    std::optional<double> Value;  // none: it was not measured
    int Decimals = 0;
};

// A room's share in running the game: its options, and what it does before, during and after the frames. The calls come
// in the order in which they stand here. What must also happen in tests belongs to a component or a frame point instead.
//
//     class Recorder : public RunPart { ... };
//     RUN_PART(Recorder, 50, "  --sound FILE        what would be heard, as WAV\n");
class RunPart {
public:
    virtual ~RunPart() = default;  // after the stage has gone

    // Takes its own options and throws a UsageError for a wrong one. A window that is planned may yet fail to open.
    virtual void ReadOptions(Options&, RunPlan&) {}
    virtual void BeforeLoad(const RunPlan&) {}  // the stage and the default world exist, and are empty
    virtual void AfterLoad() {}
    // While any part says so, frames run unseen and uncounted, and a script waits.
    virtual bool IsStarting() const { return false; }
    virtual void AfterStart() {}
    virtual void AfterFrame() {}
    virtual std::string Progress() const { return {}; }  // a few words for the terminal, during a long run
    // After the last frame, with all scenes still there. A failure is an error in the log.
    virtual void Finish() {}
    virtual std::vector<Figure> Figures(double /*secondsInFrames*/) const { return {}; }
};

struct RunPartType {
    RunPartType(int order, std::string_view name, std::string_view help, std::unique_ptr<RunPart> (*make)());
    static std::span<const RunPartType* const> All();  // lower numbers first, equal ones by name

    int Order;
    std::string_view Name, Help;
    std::unique_ptr<RunPart> (*Make)();
};

// `help` is the part's lines of --help.
#define RUN_PART(Type, order, help)                   \
    static const ::engine::RunPartType runPart##Type( \
        order, #Type, help, []() -> std::unique_ptr<::engine::RunPart> { return std::make_unique<Type>(); })

}  // namespace engine
