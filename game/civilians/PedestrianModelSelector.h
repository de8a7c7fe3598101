#pragma once

#include "engine/scene/Assets.h"
#include "game/civilians/Traits.h"

#include <array>
#include <string_view>
#include <vector>

namespace engine {
class PersonRecipe;
}

namespace game {

class PopulationControl;
class PrejudiceSettings;

// What people of one clan wear, by their wealth.
struct PedestrianModelSet {
    std::vector<Ref<PersonRecipe>> upperClass, middleClass, lowerClass, gangsterClass;
};

class PedestrianModelData final : public SettingsAsset {
public:
    PedestrianModelSet foxMen, foxWomen, heronMen, heronWomen, badgerMen, badgerWomen;

    // Null for children, and for clans that nobody has dressed.
    const std::vector<Ref<PersonRecipe>>* ModelsFor(const PedestrianTraits& who) const;
};

// Gives a civilian its traits and its looks. One that stands in a scene by hand draws them from the block around it.
class PedestrianModelSelector final : public Component {
public:
    Ref<PedestrianModelData> pedestrianModelData;
    std::vector<Ref<PrejudiceSettings>> racePrejudiceSettings;  // by clan
    bool attributeAssigned = false;                             // somebody else sees to it

    bool HasModelFor(const PedestrianTraits& who) const;
    // What the traits leave open is drawn.
    void Become(const PedestrianTraits& traits, const PopulationControl& population);

    void OnStart() override;
};

// Weighted draws from the population of a block: first what decides about the looks, then the rest.
void PreInitPedestrianData(PedestrianTraits& traits, const PopulationControl& population);
void InitializePedestrian(PedestrianTraits& traits, const PopulationControl& population);

std::string_view NameOf(Gender gender);
std::string_view NameOf(RaceCategory clan);
std::string_view NameOf(WealthClass wealth);

}  // namespace game
