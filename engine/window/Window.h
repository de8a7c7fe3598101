#pragma once

#include "engine/base/Maths.h"

#include <memory>
#include <string>

namespace engine {

class Input;

// Where pictures come to be. Main thread only; one at a time.
class Window {
public:
    // Throws std::runtime_error with the reason when it cannot be had.
    explicit Window(const std::string& title);
    static Window Hidden();  // draws without a display, for pictures in files
    ~Window();
    Window(Window&&) noexcept;

    bool Poll(Input& input);  // false once the person has closed it
    void Show();              // what was drawn since the last time; waits for the display
    Int2 Size() const;        // pixels

private:
    Window(const std::string& title, bool hidden);
    struct Inside;
    std::unique_ptr<Inside> inside_;
};

}  // namespace engine
