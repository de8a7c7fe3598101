#pragma once

#include "city/play/Sightseer.h"
#include "city/run/CityPlan.h"

#include <optional>
#include <string>
#include <string_view>

namespace engine {
class Options;
}

namespace city {

// What the options say about the city. What they leave open stays as the scene's plan has it.
struct CityOptions {
    std::optional<Int2> Grid;
    std::optional<int> Lanes, Street, Cars, People, Seed, Living, Visible;
    std::optional<std::string> Roads;
    std::optional<CullMethod> Cull;
    std::optional<CarBodies> Bodies;
    std::optional<StartView> View;
    std::optional<int> Shot;
    bool Fast = false;  // without looking for mistakes of the traffic

    static constexpr std::string_view Help =
        R"(For a city. These go past the menu, as --headless without a script does. The scene is then City unless said, and they
change its plan, content/City/Plan.asset:

  --grid 6x6          crossings from west to east and from south to north
  --lanes 1           each way, up to 3
  --street 100        metres of street between the edges of two crossings
  --roads NAME        roads from content/, like Scenes/SmallCity, in place of these three
  --cars 200          that drive at the same time
  --people 800        that walk at the same time
  --bodies simple     what cars in view are: none (no physics), simple (boxes with weight) or sprung (on wheels that spring)
  --seed 1            another number, another city life; in other scenes, what is drawn by lot
  --view crossing     where the camera stands: crossing, street, car (follows one), above (the whole city lives, unless
                      --living is given), or X,Y,Z,TURN,DOWN in metres and degrees
  --shot 5            after so many seconds, a shot where the camera looks frightens the people there
  --cull distance     what counts as far: distance (from the camera alone) or view (also what it shows)
  --living 500        metres around the camera in which the city lives: cars that drive farther vanish
  --visible 120       metres around the camera in which no new car appears once the city has started
                      (the defaults of these three lie in content/City/CullConfig.asset)
  --fast              to measure speed: counts neither the distance nor anybody's mistakes, whose figures are null

City, HybridCity and --roads show the city from a camera that flies. Its keys stand on the screen, as a player's do in all other
scenes; H hides them.
)";

    static CityOptions Read(Options& options);  // throws a UsageError
    void WriteInto(CityValues& plan) const;
    bool operator==(const CityOptions&) const = default;
};

}  // namespace city
