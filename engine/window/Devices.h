#pragma once

// Private to the room.
#include "engine/base/Maths.h"

#include <SDL2/SDL.h>

#include <optional>
#include <vector>

namespace engine {

class Input;

// Turns SDL's events of keyboard, mouse, fingers and game pad into reports to the input.
class Devices {
public:
    explicit Devices(SDL_Window& window) : window_(window) {}
    ~Devices();
    Devices(const Devices&) = delete;

    void Report(const SDL_Event& event, Input& input);
    void Obey(Input& input);  // what the game asked of cursor and clipboard

private:
    Vec2 OnScreen(int x, int y) const;
    void ReportMouse(const SDL_Event& event, Input& input) const;
    void ReportFinger(const SDL_TouchFingerEvent& event, Input& input);
    void ReportPadAxis(const SDL_ControllerAxisEvent& event, Input& input);
    void FindPads(Input& input);
    void TakePad(SDL_JoystickID pad, Input& input);

    SDL_Window& window_;
    std::vector<SDL_GameController*> pads_;             // all that are connected
    SDL_JoystickID padInHand_ = -1;                     // whose sticks and buttons count
    std::vector<std::optional<SDL_FingerID>> fingers_;  // by our id, which is the lowest free one
    std::optional<Int2> lockedAt_;                      // where the cursor comes back
};

}  // namespace engine
