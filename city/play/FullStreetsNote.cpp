#include "city/play/FullStreetsNote.h"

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
    constexpr float ToRead = 10;  // s
    const World* world = World::FindDefault();
    const FullStreets* full = world ? world->Entities().TrySingle<FullStreets>() : nullptr;
    if (!full) return;
    toast->Say(fmt::format("Only {} of your {} cars fit here", full->Cars, full->WantedCars), ui::Tone::Text, ToRead);
    SetEnabled(false);
}

}  // namespace city
