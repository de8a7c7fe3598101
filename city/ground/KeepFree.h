#pragma once

#include "city/ground/Outline.h"
#include "engine/scene/Component.h"

#include <span>

namespace city {

// Keeps houses, trees and lamps off a rectangle around its object: for a station, a car park, a building placed by hand. No
// free spot is given there either. It counts when it is in the scene before the layout is worked out.
class KeepFree : public Component {
public:
    Vec2 size{20, 20};  // along the object's x and z

    Footprint Area() const;
    static std::vector<Footprint> AreasIn(std::span<SceneObject* const> roots);  // of those that are on
};

}  // namespace city
