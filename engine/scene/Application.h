#pragma once

#include "engine/scene/Event.h"

#include <optional>

namespace engine {

struct QuitRequest {
    bool HoldBack = false;  // a listener that sets it calls Quit again when it is ready
};

// The program as the current peer sees it: it is minimised, comes back, and ends.
class Application {
public:
    static Application& Current();

    // The player wants to end the program, by the window's close button or by one of the game's. Whoever has to ask him first
    // holds it back, and calls Quit when he agrees.
    void AskToQuit();
    Event<QuitRequest&> OnPlayerQuits;

    // An end signal calls this too. Unless it is held back, the frame that runs is the last.
    void Quit();
    bool IsQuitting() const { return isQuitting_; }
    Event<QuitRequest&> OnQuitAsked;  // only the first time: a second quit goes through
    Event<> OnQuit;                   // after the last frame, however the run ended; all scenes are still there

    // True when the window was minimised, false when it came back. Frames go on meanwhile.
    Event<bool> OnPause;
    bool IsPaused() const { return isPaused_; }
    void SetPaused(bool isPaused);
    Event<> OnFocusLost;  // the player has turned to another window, or has lost the pad: the game no longer has the keys

    std::optional<int> TargetFrameRate;  // frames a second that a run in real time does not exceed

private:
    bool wasAsked_ = false, isQuitting_ = false, isPaused_ = false;
};

}  // namespace engine
