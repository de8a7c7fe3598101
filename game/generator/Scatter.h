#pragma once

#include "engine/render/Rgb.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <vector>

namespace game {

// Chance within block templates. In a generated city every peer draws the same.

// Its object is there or not. It draws whenever it is enabled.
class RandomSpawn final : public Component {
public:
    float Possibility = 0.5f;  // that the object is hidden
    float Show = 0;            // the last draw

    void OnEnable() override;
};

// Places one of several objects, once.
class SpawnRandomObject final : public Component {
public:
    std::vector<Ref<SceneObject>> ObjectSelection;
    Color color{1, 1, 1, 1};  // for editors
    bool randomRotation = false, randomScale = false;
    float rotation = 0, scaleVariationAmount = 1;  // as drawn last

    void OnStart() override { SpawnObjects(); }
    void SpawnObjects();
};

}  // namespace game
