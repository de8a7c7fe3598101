#pragma once

#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"
#include "game/generator/CityGen.h"
#include "game/generator/ManageGenerate.h"

namespace game {

// The city of the open world. It is made in the next frame, so its layout can still be changed.
class OpenCity {
public:
    ManageGenerate& Manager;
    CityGen& Gen;

    explicit OpenCity(Stage& stage, const Vec3& position = Zero)
        : Manager(*stage.Copy(*Assets::LoadTemplate("Generated/City")).Get<ManageGenerate>()),
          Gen(*Manager.Owner().Get<CityGen>()) {
        Gen.Owner().SetPosition(position);
    }
};

}  // namespace game
