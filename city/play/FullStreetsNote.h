#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"
#include "engine/ui/Panel.h"

#include <optional>

namespace city {

// Says that the city holds fewer cars or people than the player has asked for, or has no line for his buses.
class FullStreetsNote final : public Component {
public:
    Ref<ui::Toast> toast;
    std::string WithoutLine;                              // like "buses and trams"
    bool HasChosenCars = false, HasChosenPeople = false;  // else the scene did

    void OnFrame() override;

private:
    std::optional<std::string> said_;  // who doesn't fit
};

}  // namespace city
