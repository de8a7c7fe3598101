#pragma once

#include "city/vehicles/VehiclePhysics.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/Assets.h"

namespace city {

struct WheelData {
    bool Driving = true;
    bool Brake = true;
    float BrakeRate = 1;
    float HandBrakeRate = 1.2f;
};

// What is tuned of a sprung car. The defaults suit one of 1,500 kg on four wheels of 0.4 m. The fields' help says what each
// does.
struct VehicleTuning {
    float WheelMass = 20;
    float MaxSteeringAngle = 35 * DegreesToRadians;
    float PowerSteering = 1;
    float RearSteering = 0;
    float Width = 0.2f;
    float ApplyImpulseOffset = -0.15f;
    city::CastType CastType = CastType::Ray;
    uint32_t CastLayer = CollisionCategories::Ground;

    float SuspensionLength = 0.6f;
    float Stiffness = 40;
    float Damping = 3000;

    float ForwardFriction = 2000;
    float LateralFriction = 2000;
    float BrakeFriction = 5000;
    float EngineBraking = 1;
    float Drag = 1;

    bool UseForwardTransientForce = true;
    float MinTransientForwardSpeed = 1;
    float MaxForwardFrictionRate = 50;
    float ForwardRelaxMultiplier = 0.1f;
    bool UseLateralTransientForce = true;
    float MinTransientLateralSpeed = 0.4f;
    float MaxLateralFrictionRate = 10;
    float LateralRelaxMultiplier = 0.1f;

    float BrakeTorque = 100;
    float HandbrakeTorque = 200;
    float TransmissionRate = 0.2f;
    float ReverseRate = 1;

    std::vector<WheelData> AllWheels;  // in the order of the car's wheels; those beyond the list have the defaults
};

// These stay with a car when its tuning is copied.
struct VehicleCurves {
    bool CustomSteeringLimit = false;
    Curve SteeringLimitCurve = Curve::Linear(0, 1, 40, 1);
    Curve Longitudinal = Curve::Linear(0, 1, 1, 1);
    Curve Lateral = Curve::Linear(0, 1, 1, 1);
    Curve Torque = Curve::Linear(0, 300, 1, 300);
};

// Puts the wheels of its object's CarWheelAuthoring on springs. The object needs a PhysicsBodyAuthoring, too.
class VehicleAuthoring : public Component, public VehicleTuning, public VehicleCurves {};

// Makes a body a sprung car. The springs are hung so that the car stands as its layout has it when they carry it.
void AddSprings(EntityManager& entities, Entity car, const CarWheelLayout& layout, const VehicleTuning& tuning,
                const VehicleCurves& curves = {});

enum class CopySettingsType : int32_t { PhysicsSettings = 1, CenterOfMass = 2, Settings = 8, All = 11 };
FLAGS(CopySettingsType);

// A tuning on its way from one car to another. No car reads it while the game runs.
class VehicleCustomTemplate : public SettingsAsset, public VehicleTuning {
public:
    float VehicleMass = 1500;
    float LinearDamping = 0.01f;
    float AngularDamping = 0.05f;
    float GravityFactor = 1;
    std::optional<MassDistribution> CustomMassDistribution;

    void SaveToTemplate(const VehicleAuthoring& car, CopySettingsType what = CopySettingsType::All);
    void CopyFromTemplate(VehicleAuthoring& car, CopySettingsType what = CopySettingsType::All) const;
};

}  // namespace city
