/*
 * Opens an SDL window with an OpenGL 3.3 core context, or a hidden one on the offscreen driver,
 * and carries news between SDL and the engine. Poll first passes on wishes (to the devices, the
 * browser and the window), then reads back what the window has become, then hands the waiting
 * events to the devices and the application. Inside owns the SDL handles and remembers the screen
 * as it was last told, which is how a wish is told apart from a change that came from outside.
 */
#include "engine/window/Window.h"

#include "engine/base/Log.h"
#include "engine/base/Screen.h"
#include "engine/input/Browser.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"
#include "engine/window/Devices.h"

#include <SDL2/SDL.h>
#include <fmt/core.h>

#include <cstdlib>
#include <stdexcept>

#ifdef __SANITIZE_ADDRESS__
// Graphics drivers keep some memory until the process ends, so programs that draw cannot be searched for leaks.
extern "C" int __lsan_is_turned_off() { return 1; }
#endif

namespace engine {

namespace {

// The reason is SDL's latest error, so this has to follow the failed call before another SDL call
// can replace it.
[[noreturn]] void Fail(std::string_view what) { throw std::runtime_error(fmt::format("{}: {}", what, SDL_GetError())); }

std::vector<Int2> ResolutionsOf(int display) {
    std::vector<Int2> resolutions;
    SDL_DisplayMode mode;
    for (int i = 0; i < SDL_GetNumDisplayModes(display); ++i) {
        // SDL lists a size again for each refresh rate, so the same resolution can appear several
        // times. A mode that cannot be read is skipped.
        if (SDL_GetDisplayMode(display, i, &mode) == 0) resolutions.emplace_back(mode.w, mode.h);
    }
    return resolutions;
}

void ReportToApplication(const SDL_Event& event) {
    Application& application = Application::Current();
    if (event.type == SDL_QUIT) application.AskToQuit();
    // The event is a union: its window part may be read only once the type says that it is a
    // window event.
    if (event.type != SDL_WINDOWEVENT) return;
    const int what = event.window.event;
    if (what == SDL_WINDOWEVENT_FOCUS_LOST) application.OnFocusLost();
    if (what == SDL_WINDOWEVENT_MINIMIZED) application.SetPaused(true);
    if (what == SDL_WINDOWEVENT_RESTORED || what == SDL_WINDOWEVENT_MAXIMIZED) application.SetPaused(false);
}

}  // namespace

struct Window::Inside {
    SDL_Window* Frame = nullptr;
    SDL_GLContext Context = nullptr;
    bool IsHidden = false;
    std::optional<Devices> Hands;
    // As the screen had them after the last poll. A difference is the game's wish.
    Int2 KnownSize = Screen::Size();
    bool KnownFullScreen = false;
    std::optional<Int2> WishedSize;  // waits while the window fills the screen

    // Has to run before TellScreen, which overwrites the wishes with the window's real state. If
    // the game asks for 1280x720 while the window fills the screen, WishedSize keeps that,
    // although Screen soon holds the full size again. The first call that finds full screen
    // switched off leaves that mode and then applies 1280x720.
    void FollowScreen() {
        if (Screen::IsFullScreen() != KnownFullScreen)
            SDL_SetWindowFullscreen(Frame, Screen::IsFullScreen() ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
        if (Screen::Size() != KnownSize) WishedSize = Screen::Size();
        if (!WishedSize || Screen::IsFullScreen()) return;
        SDL_SetWindowSize(Frame, WishedSize->x, WishedSize->y);
        WishedSize.reset();
    }

    void TellScreen() {
        SDL_GL_GetDrawableSize(Frame, &KnownSize.x, &KnownSize.y);
        Screen::SetSize(KnownSize);
        // Read back rather than assumed: should SetSize store something other than what it was
        // given, comparing with the raw size would look like a new wish at the next poll.
        KnownSize = Screen::Size();
        KnownFullScreen = (SDL_GetWindowFlags(Frame) & SDL_WINDOW_FULLSCREEN) != 0;
        Screen::SetFullScreen(KnownFullScreen);
    }

    // The devices were made from the window, so they go first, then the context, then the window,
    // and SDL itself last. The checks for null matter when the constructor of Window throws
    // halfway.
    ~Inside() {
        Hands.reset();
        if (Context) SDL_GL_DeleteContext(Context);
        if (Frame) SDL_DestroyWindow(Frame);
        SDL_Quit();
    }
};

Window::Window(const std::string& title) : Window(title, false) {}
Window Window::Hidden() { return Window("", true); }
// This and the move constructor are defined here because unique_ptr needs the complete Inside to
// delete it.
Window::~Window() = default;
Window::Window(Window&&) noexcept = default;

Window::Window(const std::string& title, bool hidden) {
    constexpr const char* NoDisplay = "There is no display";
    if (!hidden && !std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY")) throw std::runtime_error(NoDisplay);
    SDL_SetHint(SDL_HINT_VIDEODRIVER, hidden ? "offscreen" : "");
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");  // or a finger would click twice
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    if (SDL_Init(SDL_INIT_VIDEO) != 0) Fail("No window can be opened");
    // Made only once SDL_Init has succeeded and before the later steps that can fail, so that a
    // throw from them destroys what was opened so far and quits SDL.
    inside_ = std::make_unique<Inside>();
    const std::string_view driver = SDL_GetCurrentVideoDriver();
    const bool isSeen = driver != "offscreen" && driver != "dummy";  // these are taken when no display answers
    if (!hidden && !isSeen) throw std::runtime_error(NoDisplay);
    // SDL picks the window's pixel format from these attributes, so they have to be set before the
    // window is created.
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    const uint32_t look = SDL_WINDOW_OPENGL | (hidden ? SDL_WINDOW_HIDDEN : SDL_WINDOW_RESIZABLE);
    const Int2 size = Screen::Size();
    inside_->Frame = SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, size.x, size.y, look);
    if (!inside_->Frame) Fail("No window can be opened");
    inside_->Context = SDL_GL_CreateContext(inside_->Frame);
    if (!inside_->Context) Fail("The graphics driver cannot draw (OpenGL 3.3 is needed)");
    inside_->IsHidden = hidden;
    // A hidden window gets devices too, since Poll uses them in both cases.
    inside_->Hands.emplace(*inside_->Frame);
    if (hidden) return;
    SDL_GL_SetSwapInterval(1);
    SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER);  // without it there is just no pad
    Screen::SetResolutions(ResolutionsOf(SDL_GetWindowDisplayIndex(inside_->Frame)));
}

void Window::Poll() {
    Input& input = Input::Current();
    inside_->Hands->Obey(input);
    // Taken for a hidden window as well, which then drops it without opening anything.
    const std::optional<std::string> address = Browser::TakeWish();
    if (!inside_->IsHidden) {
        if (address && SDL_OpenURL(address->c_str()) != 0) Log::Warning("No browser opens: {}", SDL_GetError());
        inside_->FollowScreen();
        // Lets SDL take in what the window system has answered, so that TellScreen sees the newest
        // size. The events stay queued for the loop below.
        SDL_PumpEvents();
        inside_->TellScreen();
    }
    for (SDL_Event event; SDL_PollEvent(&event);) {
        inside_->Hands->Report(event, input);
        ReportToApplication(event);
    }
}

void Window::Show() { SDL_GL_SwapWindow(inside_->Frame); }

bool Window::HasFocus() const { return (SDL_GetWindowFlags(inside_->Frame) & SDL_WINDOW_INPUT_FOCUS) != 0; }

}  // namespace engine
