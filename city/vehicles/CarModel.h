#pragma once

#include "city/vehicles/VehicleDataCollection.h"
#include "engine/scene/Component.h"

// A model of car is one template in content/City/Cars: what it looks like, weighs and stands on, and this. Its hulls, its seats
// and its place in all lists follow from that.
namespace city {

// Its object has the model's name.
class CarModel : public Component {
public:
    int number = -1;          // its place in the list of models; -1: behind those with a number
    float weight = 1;         // 0 to 1: how often it appears among the others
    std::vector<Vec3> seats;  // the right one of each row, from the front; none: nobody can take it
    VehicleData sound;        // what it does not share with the others

    static std::vector<CarModel*> AllIn(std::string_view folder);  // of the content, by number and then by name
};

// A scene object that shows the car, or that drives in its place: a copy of the pattern with the car's mesh and, where the
// pattern has an ArcadeVehicleController, its box, mass, wheels and springs.
SceneObject& MakeHull(SceneObject& pattern, const SceneObject& car);
// The component that the car would need for that; empty: it has them all.
std::string_view MissingForHull(const SceneObject& pattern, const SceneObject& car);

// Marks such a pattern.
class HullPattern : public Component {};

}  // namespace city
