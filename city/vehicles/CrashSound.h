#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

#include <optional>

namespace city {

// How loud a crash is, by its impulse in N s. None: that was only a touch.
std::optional<float> CrashVolume(float impulse);

// On a hull that drives, whose crashes the physics of entities knows nothing of.
class HullCrashSounds : public Component {
public:
    void OnContactEnter(const Contact& contact) override;
};

}  // namespace city
