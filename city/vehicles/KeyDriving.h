#pragma once

// How a car behaves that somebody drives with keys: alike in both worlds, whatever its model.
namespace city {

class ArcadeVehicleController;
class CarWheelAuthoring;
class VehicleAuthoring;

namespace KeyDriving {

// It pulls, brakes and rolls out as one expects, and is slower backwards than forwards. A sprung one turns its wheels the less,
// the faster it is.
void Tune(VehicleAuthoring& springs, const CarWheelAuthoring& layout, float mass);
void Tune(ArcadeVehicleController& car);

// The steering that an arcade car gets next, from -1 to 1, as a sprung one would turn its wheels.
float Steer(const ArcadeVehicleController& car, float steering, float wanted, float seconds);

}  // namespace KeyDriving

}  // namespace city
