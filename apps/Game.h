#pragma once

#include "PlayOptions.h"
#include "city/run/CityRun.h"
#include "city/view/CityCamera.h"

namespace engine {
class Renderer;
}

namespace city {

// A city and the camera that looks at it.
class Game {
public:
    explicit Game(const PlayOptions& options);
    bool Start();
    void Frame(float seconds);  // the camera follows the current input, and the city lives around it

    // With the layers that are on, and lines of text in the upper left corner.
    void Draw(Renderer& renderer, Int2 size, std::span<const std::string> lines = {});

    CityRun& City() { return city_; }
    int CountCars() const;

private:
    Camera View() const;
    void Look();

    CityRun city_;
    bool isCounted_;
    CityCamera camera_;
    Ref<SceneCamera> ownCamera_;  // of the scene's file; it takes the place of the other
    float aspect_;
};

}  // namespace city
