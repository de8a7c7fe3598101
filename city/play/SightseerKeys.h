#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

namespace city {

// Names the keys of the Sightseer in a corner of the view.
class SightseerKeys : public Component {
public:
    Ref<SceneObject> follow, letGo;  // a car
    Ref<SceneObject> frighten;       // people
};

}  // namespace city
