#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace engine {

// Plays the current peer's game through its input devices, as a person would. docs/scripts.md lists what a line can say.
//
//     Script script("sign-in", R"(
//         type "Name" "Ann"
//         click "Connect"
//         see "Waiting for players")");
//     EXPECT_TRUE(script.Run([&] { stage.Frame(); }));
//
// A failure is one error in the log, with the line and the texts on the screen. Any other error fails the script too.
class Script {
public:
    enum class State : uint8_t {
        Running,  // let a frame pass
        Done,     // with all lines so far
        Failed,
    };
    static constexpr float FrameSeconds = 1 / 60.0f;

    explicit Script(std::string name, std::string_view lines = {});
    ~Script();
    Script(Script&&) noexcept;

    void Add(std::string_view lines);  // whole lines; one that makes no sense fails the script at once

    // Does what is due between two frames. `seconds` have passed since the last call.
    // With several peers, each has a script of its own and is stepped in turn.
    State Step(float seconds = FrameSeconds);
    bool Run(const std::function<void()>& frame);  // to its end; false when it has failed
    bool HasFailed() const { return hasFailed_; }
    void Interrupt(std::string_view why);  // the run ends: that is a failure, unless the last line has done its work

    double Patience = 10;  // seconds that a line waits for its element
    // Draws the screen into a PNG file. Without it `picture` only checks the layout.
    std::function<bool(const std::string& file)> SavePicture;
    std::string FailurePicture = "script-failed.png";

private:
    struct Line;
    bool Advance(Line& line);  // true when it has ended and the next one can begin at once
    void Fail(std::string_view why);

    std::string name_;
    std::deque<std::unique_ptr<Line>> lines_;
    std::string place_;  // the line that acted last, for messages
    int linesRead_ = 0;
    int errorsBefore_;
    bool hasFailed_ = false;
};

}  // namespace engine
