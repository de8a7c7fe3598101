#include "engine/window/Window.h"

#include "engine/input/Input.h"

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

[[noreturn]] void Fail(std::string_view what) { throw std::runtime_error(fmt::format("{}: {}", what, SDL_GetError())); }

// Keys without a name of ours become ones that nobody asks for.
Key KeyOf(SDL_Keycode code) {
    switch (code) {
        case SDLK_LEFT:
            return Key::Left;
        case SDLK_RIGHT:
            return Key::Right;
        case SDLK_UP:
            return Key::Up;
        case SDLK_DOWN:
            return Key::Down;
        case SDLK_LSHIFT:
        case SDLK_RSHIFT:
            return Key::Shift;
        case SDLK_LCTRL:
        case SDLK_RCTRL:
            return Key::Control;
        default:
            break;
    }
    if (code >= SDLK_F1 && code <= SDLK_F12) return static_cast<Key>(static_cast<int>(Key::F1) + code - SDLK_F1);
    return static_cast<Key>(code >= 'a' && code <= 'z' ? code - 'a' + 'A' : code);
}

MouseButton ButtonOf(uint8_t button) {
    return button == SDL_BUTTON_LEFT     ? MouseButton::Left
           : button == SDL_BUTTON_MIDDLE ? MouseButton::Middle
                                         : MouseButton::Right;
}

}  // namespace

struct Window::Inside {
    SDL_Window* Frame = nullptr;
    SDL_GLContext Context = nullptr;

    ~Inside() {
        if (Context) SDL_GL_DeleteContext(Context);
        if (Frame) SDL_DestroyWindow(Frame);
        SDL_Quit();
    }
};

Window::Window(const std::string& title) : Window(title, false) {}
Window Window::Hidden() { return Window("", true); }
Window::~Window() = default;
Window::Window(Window&&) noexcept = default;

Window::Window(const std::string& title, bool hidden) {
    constexpr const char* NoDisplay = "There is no display";
    if (!hidden && !std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY")) throw std::runtime_error(NoDisplay);
    SDL_SetHint(SDL_HINT_VIDEODRIVER, hidden ? "offscreen" : "");
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    if (SDL_Init(SDL_INIT_VIDEO) != 0) Fail("No window can be opened");
    inside_ = std::make_unique<Inside>();
    const std::string_view driver = SDL_GetCurrentVideoDriver();
    const bool isSeen = driver != "offscreen" && driver != "dummy";  // these are taken when no display answers
    if (!hidden && !isSeen) throw std::runtime_error(NoDisplay);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    const uint32_t look = SDL_WINDOW_OPENGL | (hidden ? SDL_WINDOW_HIDDEN : SDL_WINDOW_RESIZABLE);
    inside_->Frame = SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, 1280, 720, look);
    if (!inside_->Frame) Fail("No window can be opened");
    inside_->Context = SDL_GL_CreateContext(inside_->Frame);
    if (!inside_->Context) Fail("The graphics driver cannot draw (OpenGL 3.3 is needed)");
    if (!hidden) SDL_GL_SetSwapInterval(1);
}

bool Window::Poll(Input& input) {
    bool open = true;
    SDL_Event event;
    while (SDL_PollEvent(&event)) {
        switch (event.type) {
            case SDL_QUIT:
                open = false;
                break;
            case SDL_KEYDOWN:
                input.Press(KeyOf(event.key.keysym.sym));
                break;
            case SDL_KEYUP:
                input.Release(KeyOf(event.key.keysym.sym));
                break;
            case SDL_MOUSEBUTTONDOWN:
                input.Press(ButtonOf(event.button.button));
                SDL_SetRelativeMouseMode(SDL_TRUE);  // the pointer stays where it is while the view turns
                break;
            case SDL_MOUSEBUTTONUP:
                input.Release(ButtonOf(event.button.button));
                SDL_SetRelativeMouseMode(SDL_FALSE);
                break;
            case SDL_MOUSEMOTION:
                input.MoveMouse(Vec2(event.motion.xrel, event.motion.yrel));
                break;
            case SDL_MOUSEWHEEL:
                input.TurnWheel(static_cast<float>(event.wheel.y));
                break;
            case SDL_WINDOWEVENT:
                if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) input.ReleaseAll();
                break;
            default:
                break;
        }
    }
    return open;
}

void Window::Show() { SDL_GL_SwapWindow(inside_->Frame); }

Int2 Window::Size() const {
    Int2 size{0, 0};
    SDL_GL_GetDrawableSize(inside_->Frame, &size.x, &size.y);
    return glm::max(size, Int2(1));
}

}  // namespace engine
