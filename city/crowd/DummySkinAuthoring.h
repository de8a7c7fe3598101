#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

#include <string>

namespace city {

// On a pedestrian's template: a cheap stand-in, which is drawn by an entity of its own. All dummies of a world look alike.
class DummySkinAuthoring final : public Component {
public:
    enum class When : int32_t {
        Always,
        InView,
        OutOfView,  // from when it is in range without being in view, until it comes into view
    };

    When shown = When::InView;
    bool unloadRenderBounds = true;  // off: once shown, it is drawn for good
    std::string mesh = "PedestrianDummy";
    std::string material;
};

}  // namespace city
