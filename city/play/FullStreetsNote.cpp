#include "city/play/FullStreetsNote.h"

#include "city/core/CullConfig.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/run/CityBuilder.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

#include <fmt/format.h>

namespace city {

COMPONENT(FullStreetsNote) {}

SCREEN(FullStreetsNote) { self.toast = screen.Toast("directions_car"); }

// The people come some frames before the cars.
void FullStreetsNote::OnFrame() {
    constexpr float ToRead = 10;         // s
    constexpr float WholeCity = 10'000;  // metres: no street is farther away
    const World* world = World::FindDefault();
    const auto* streets = world && HasChosenCars ? world->Entities().TrySingle<FullStreets>() : nullptr;
    const auto* pavements = world && HasChosenPeople ? world->Entities().TrySingle<FullPavements>() : nullptr;
    std::string who;
    if (streets) who = fmt::format("{} of your {} cars", streets->Cars, streets->WantedCars);
    if (pavements)
        who += fmt::format("{}{} of your {} people", streets ? " and " : "", pavements->People, pavements->WantedPeople);
    if (who == said_) return;
    said_ = who;

    std::string text = WithoutLine.empty() ? "" : "This city has no line for your " + WithoutLine;
    if (!who.empty()) {
        const auto* city = GetStage().FindFirst<CityBuilder>();
        const float living = city ? city->Culling().maxDistance : WholeCity;
        const std::string where = living < WholeCity ? fmt::format("within {:.0f} m, where the city lives", living) : "here";
        text += fmt::format("{}Only {} fit {}", text.empty() ? "" : ". ", who, where);
    }
    if (!text.empty()) toast->Say(text, ui::Tone::Text, ToRead);
}

}  // namespace city
