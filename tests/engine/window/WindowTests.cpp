#include "engine/window/Window.h"

#include "engine/input/Input.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>

namespace engine {
namespace {

void Type(uint32_t what, SDL_Keycode key) {
    SDL_Event event{};
    event.type = what;
    event.key.keysym.sym = key;
    SDL_PushEvent(&event);
}

TEST(Window, ReportsWhatAPersonDoes) {
    Window window = Window::Hidden();
    Input input;
    EXPECT_TRUE(window.Poll(input));
    Type(SDL_KEYDOWN, SDLK_w);
    Type(SDL_KEYDOWN, SDLK_F3);
    Type(SDL_KEYDOWN, SDLK_LSHIFT);
    Type(SDL_KEYUP, SDLK_LSHIFT);
    EXPECT_TRUE(window.Poll(input));
    EXPECT_TRUE(input.IsHeld(Letter('W')));
    EXPECT_TRUE(input.WasPressed(static_cast<Key>(static_cast<int>(Key::F1) + 2)));
    EXPECT_TRUE(input.WasPressed(Key::Shift)) << "however short";
    EXPECT_FALSE(input.IsHeld(Key::Shift));

    input.BeginFrame();
    Type(SDL_KEYDOWN, SDLK_w);  // the keyboard repeats it
    SDL_Event quit{.type = SDL_QUIT};
    SDL_PushEvent(&quit);
    EXPECT_FALSE(window.Poll(input));
    EXPECT_FALSE(input.WasPressed(Letter('W')));
    EXPECT_TRUE(input.IsHeld(Letter('W')));
}

}  // namespace
}  // namespace engine
