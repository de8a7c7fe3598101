#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <optional>
#include <vector>

namespace city {

// Flashes the lamps on its object, one after the other, until the car is a wreck. Its siren wails while it drives.
class LightBar : public Component {
public:
    std::vector<Ref<SceneObject>> lamps;
    Ref<SceneObject> siren;
    float secondsEach = 0.22f;

    void CopyLampsTo(SceneObject& car) const;  // which then has a light bar without a siren
    void OnFrame() override;

private:
    bool IsOnItsWay();

    std::optional<double> lastDrive_;  // when
};

}  // namespace city
