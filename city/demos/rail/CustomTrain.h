#pragma once

#include "city/demos/rail/SplineContainer.h"
#include "city/transport/TrainStation.h"

namespace engine {
class RigidBody;
}

// A train with movement of its own that stops at the stations of the city like any other.
namespace city {

class TrainRuntimeAuthoring;

class LocomotiveEngine : public Component {
public:
    float maxSpeed = 5;  // metres a second
    float acceleration = 5;
    float deacceleration = 3;
    float throttle = 0;  // above 0: it is open
    float Speed = 0;

    float BrakingDistance() const { return maxSpeed * maxSpeed / (2 * deacceleration); }
    void OnStep() override;
};

// One car of the train on its spline. It keeps its height.
class TrainWagonController : public Component {
public:
    Ref<RigidBody> rb;         // none: that of its object
    float splinePosition = 0;  // where it starts, as a share of the spline

    double SplinePosition() const { return place_; }
    void SetSplinePosition(double place);
    void Init(SplineContainer& splineContainer);
    void Move(double splineDt);

    void Place(const SplineContainer& spline, double place);  // at once

private:
    Ref<SplineContainer> splineContainer_;
    double place_ = 0;  // in a float, the wagons would drift apart in the course of some rounds
};

// On the locomotive, which has a TrainWagonController, too.
class CustomTrainController : public TrainBehaviour {
public:
    Ref<SplineContainer> splineContainer;
    Ref<TrainRuntimeAuthoring> trainRuntimeAuthoring;
    Ref<LocomotiveEngine> locomotiveEngine;

    // Onto the spline, where it is nearest, with the wagons behind it. Each is taken to be as long as the locomotive.
    void PlaceTrain();

    void OnCreate() override;
    void OnStart() override;
    void OnStep() override;

protected:
    void ProcessEnteredStation() override;
    void ProcessStationComplete() override;
    bool ShouldWait() const override;

private:
    std::vector<Ref<TrainWagonController>> wagonControllers_;  // with the locomotive's own, which is the first
};

}  // namespace city
