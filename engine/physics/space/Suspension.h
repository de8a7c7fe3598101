#pragma once

#include "engine/physics/space/Body.h"

namespace engine::physics {

struct Wheel {
    RigidTransform Place;  // in the body: the wheel's centre at half of its travel. It rolls along z and springs along y
    float Radius = 0;
    float Travel = 0;
    float Stiffness = 0;  // for each kilogram of the body
    float Damping = 0;
    float Grip = 0;
    const Fixture* Identity = nullptr;  // says what the wheel ignores, and stands for it in touches

    float MotorTorque = 0;  // N m
    float BrakeTorque = 0;
    float SteerAngle = 0;  // degrees

    // What the last step found.
    float Lift = 0;       // m above `Place`
    float Spin = 0;       // radians
    float SpinSpeed = 0;  // radians a second
    const Fixture* Ground = nullptr;
};

// The wheels of one body, on Bullet's ray-cast vehicle.
class Suspension {
public:
    Suspension();
    Suspension(const Suspension&) = delete;
    ~Suspension();

    // The body is in a space, and the wheels live until they are replaced.
    void Mount(Body& body, std::vector<Wheel*> wheels);
    void Leave();

private:
    friend class Fixture;
    friend struct SpaceInside;
    class Vehicle;
    void Update(float seconds);
    bool StandsOn(const Fixture& fixture) const;
    bool StandsOnMover() const;
    void Forget(const Fixture& leaving);

    std::unique_ptr<Vehicle> vehicle_;
    Body* body_ = nullptr;
    std::vector<Wheel*> wheels_;
    int slot_ = -1;
};

}  // namespace engine::physics
