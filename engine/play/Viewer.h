#pragma once

#include <memory>
#include <string>

namespace engine {

// Shows the current stage with its interface, at the screen's size. It draws in a hidden window unless Open() is called.
class Viewer {
public:
    Viewer();
    ~Viewer();

    void Open(const std::string& title);  // throws a std::runtime_error with the reason when there can be no window
    bool IsOpen() const { return isOpen_; }
    static void ExpectHidden();  // throws likewise when this machine cannot even draw for a file

    void Poll();                                // see Window::Poll; nothing unless open
    void Show();                                // nothing unless open
    bool SavePicture(const std::string& file);  // as PNG; false after an error in the log

private:
    struct Inside;
    std::unique_ptr<Inside> inside_;  // made on first use
    bool isOpen_ = false;
};

}  // namespace engine
