#include "city/play/FullStreetsNote.h"

#include "city/core/CullConfig.h"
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

void FullStreetsNote::OnFrame() {
    constexpr float ToRead = 10;         // s
    constexpr float WholeCity = 10'000;  // metres: no street is farther away
    const World* world = World::FindDefault();
    const FullStreets* full = world ? world->Entities().TrySingle<FullStreets>() : nullptr;
    if (!full) return;
    const auto* city = GetStage().FindFirst<CityBuilder>();
    const float living = city ? city->Culling().maxDistance : WholeCity;
    const std::string where = living < WholeCity ? fmt::format("within {:.0f} m, where the city lives", living) : "here";
    toast->Say(fmt::format("Only {} of your {} cars fit {}", full->Cars, full->WantedCars, where), ui::Tone::Text, ToRead);
    SetEnabled(false);
}

}  // namespace city
