#pragma once

#include <memory>
#include <string>

namespace engine {

// Where pictures come to be. Main thread only; one at a time.
class Window {
public:
    // Throws std::runtime_error with the reason when it cannot be had.
    explicit Window(const std::string& title);
    static Window Hidden();  // draws without a display, for pictures in files
    ~Window();
    Window(Window&&) noexcept;

    // Between two frames: tells the current peer's Input, Screen and Application what has happened, and does what the game
    // has asked of them.
    void Poll();
    void Show();            // what was drawn since the last time; waits for the display
    bool HasFocus() const;  // the player's keys go to it

private:
    Window(const std::string& title, bool hidden);
    struct Inside;
    std::unique_ptr<Inside> inside_;
};

}  // namespace engine
