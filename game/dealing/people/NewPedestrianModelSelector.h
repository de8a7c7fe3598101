#pragma once

#include "engine/people/Person.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <vector>

namespace game {

// Gives the Person beside it one of several looks, the same on every peer: that whose number the room created it with, or else
// one by the id of its view.
class NewPedestrianModelSelector final : public Component {
public:
    std::vector<Ref<PersonRecipe>> models;

    void OnCreate() override;
};

// The same for somebody whom only this peer sees, at random.
class PedestrianSelector final : public Component {
public:
    std::vector<Ref<PersonRecipe>> models;

    void OnCreate() override;
};

}  // namespace game
