// What moves a sprung car, in its order. The wheels of a step work with the contacts of the step before.
#include "city/core/CullPhysics.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/Groups.h"
#include "city/vehicles/springs/WheelSimulation.h"
#include "engine/entities/System.h"
#include "engine/physics/PhysicsWorld.h"

namespace city {

namespace {

// The wheel systems pass over a car whose WheelHandlingTag is off. VehicleInputSystem does not ask
// for the tag, so the pedals go on following the driver.
template <typename... Terms>
using SprungCars = LiveBodies<Terms..., On<WheelHandlingTag>>;

struct Pedals {
    float Throttle = 0, Brake = 0;
};

// Decides whether a request means throttle or brake, and keeps the decision in mode between calls.
// A car driving forwards at 10 m/s that gets a request of -1 changes to Braking. The following
// calls give a brake of 1 until the speed is below 0.1 m/s; then the mode becomes
// AccelerationBackward, and the same -1 is throttle.
Pedals PedalsFor(ThrottleMode& mode, float request, float forwardSpeed) {
    constexpr float Standing = 0.1f;
    using enum ThrottleMode;
    if (mode == Braking) {
        // A request of 0 also ends here while the car rolls: the brake is 0, the car coasts, and
        // the mode stays. A request in the direction of travel goes on to the throttle.
        if (request * forwardSpeed <= 0 && std::abs(forwardSpeed) >= Standing) return {.Brake = std::abs(request)};
        mode = request > 0 ? AccelerationForward : AccelerationBackward;
    } else if (mode == AccelerationForward ? request < 0 : request > 0) {
        mode = Braking;
    }
    return {.Throttle = request};
}

// Moves the four inputs towards what the driver asks, each at its own rate. The throttle needs a
// quarter of a second from 0 to 1, so a frame of 0.02 s brings it on by 0.08; the hand brake needs
// a tenth of a second.
void Follow(VehicleInput& input, const VehicleInputReader& request, float steeringShare, float forwardSpeed, float seconds) {
    constexpr float SteeringSpeed = 4, ThrottleSpeed = 4, BrakeSpeed = 4, HandBrakeSpeed = 10;  // full ways a second
    const auto move = [seconds](float& value, float target, float rate) {
        // Clamps the target to what can be reached in this time, so the value lands on it and does
        // not overshoot.
        value = std::clamp(target, value - rate * seconds, value + rate * seconds);
    };
    const Pedals pedals = PedalsFor(input.ThrottleMode, request.Throttle, forwardSpeed);
    move(input.Steering, request.SteeringInput * steeringShare, SteeringSpeed);
    move(input.Throttle, pedals.Throttle, ThrottleSpeed);
    move(input.Brake, pedals.Brake, BrakeSpeed);
    move(input.Handbrake, static_cast<float>(request.HandbrakeInput), HandBrakeSpeed);
}

// Each driven wheel gets all of it.
float WheelTorque(const VehicleEngine& engine, float wheelRotationSpeed, float throttle) {
    constexpr float WheelRotationSpeedToEngineRpm = 60 / (2 * Pi);
    // From the wheel's radians a second to the engine's revolutions a minute: 50 rad/s at a
    // TransmissionRate of 4 are 200 rad/s, or about 1910.
    const float rpm = wheelRotationSpeed * engine.TransmissionRate * WheelRotationSpeedToEngineRpm;
    // The throttle carries the sign, so backwards the torque is negative and is cut by
    // ReverseRate. With 200 from the curve, a rate of 4, full throttle back and a ReverseRate of
    // 0.5 it is -400.
    return engine.Torque->Evaluate(rpm) * throttle * engine.TransmissionRate * (throttle < 0 ? engine.ReverseRate : 1);
}

// Gives the wheel all that its simulation takes from the car: where the top of the spring is, the
// mass, and its shares of torque and brakes.
void HandOver(VehicleWheel& wheel, const LocalTransform& at, const VehicleInput& input, float mass, float torque) {
    const WheelControllable& rates = wheel.Controllable;
    RigidTransform top{at.Position + at.Rotation * wheel.Origin.Value, at.Rotation};
    if (rates.MaxSteeringAngle != 0)
        top.Rotation = at.Rotation * AngleAxis(input.Steering * rates.MaxSteeringAngle * RadiansToDegrees, Up);
    // The contact comes along. Left a step behind, it would carry a fast car too far back, with its nose down.
    if (WheelContact& contact = wheel.Contact; contact.IsInContact) {
        // Input.World still holds the top of the step before, so this must stay ahead of the
        // assignment to wheel.Input below.
        const Vec3 way = top.Position - wheel.Input.World.Position;
        // Only the part of the way along the ground counts, so the point stays in its plane. At 30
        // m/s and a step of 0.02 s it moves 0.6 m ahead, while a rise of the car does not lift it.
        contact.Point += way - contact.Normal * Dot(way, contact.Normal);
    }
    wheel.Input = {top, mass, torque * rates.DriveRate, input.Brake * rates.BrakeRate, input.Handbrake * rates.HandbrakeRate};
}

void FindGround(VehicleWheel& wheel, const PhysicsWorld& physics) {
    const Wheel& tyre = wheel.Wheel;
    const auto& [top, rotation] = wheel.Input.World;
    const bool isRay = tyre.CastType == CastType::Ray;
    // A ray must reach the ground itself and so goes a radius farther, while the cylinder is moved
    // by its centre. With a spring of 0.3 m and a radius of 0.35 m the ray is 0.65 m long; a hit
    // at 0.9 of it leaves 0.585 - 0.35 = 0.235 m for the spring.
    const float belowCenter = isRay ? tyre.Radius : 0, reach = tyre.SuspensionLength + belowCenter;
    const Vec3 end = top - rotation * Up * reach;
    const std::optional<BodyHit> hit = isRay
                                           ? physics.CastRay(top, end, {tyre.CastFilter})
                                           : physics.CastShape(PhysicsShape::Cylinder(tyre.Radius, tyre.Width),
                                                               rotation * AngleAxis(90, Forward), top, end, {tyre.CastFilter});
    // A normal that is no number counts as no hit, or it would spread through the impulses into
    // the velocity of the car.
    if (hit && !std::isnan(hit->Normal.x)) {
        // A cylinder touches along a line. Any point of that but its middle would tilt the car.
        const Vec3 axle = rotation * Right;
        wheel.Contact = {true, hit->Point - axle * Dot(hit->Point - top, axle), hit->Normal,
                         hit->Fraction * reach - belowCenter};
        return;
    }
    // Point and Normal keep their old values. HandOver and VehicleApplyImpulseSystem look at
    // IsInContact before they use them.
    wheel.Contact.IsInContact = false;
    wheel.Contact.CurrentSuspensionLength = tyre.SuspensionLength;
}

}  // namespace

struct VehicleInputSystem : System {
    LiveBodies<VehicleInput, const VehicleInputReader, const VehicleOutput, const CustomVehicleData, const SpeedComponent>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([frame = Time().Delta](VehicleInput& input, const VehicleInputReader& request,
                                              const VehicleOutput& output, const CustomVehicleData& data,
                                              const SpeedComponent& speed) {
            const float steeringShare = data.SteeringLimitCurve ? data.SteeringLimitCurve->Evaluate(speed.Value) : 1;
            // The pedals need the speed with its sign, to tell braking from driving on.
            // SpeedComponent has lost that sign, but will do for the steering limit.
            Follow(input, request, steeringShare, output.LocalVelocity.z, frame);
        });
    }
};
SYSTEM(VehicleInputSystem).In<PreEarlyJobGroup>();

struct VehicleToWheelsSystem : System {
    SprungCars<VehicleWheel, const LocalTransform, const BodyMass, const VehicleInput, const VehicleEngine, const VehicleOutput>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([](Elements<VehicleWheel> wheels, const LocalTransform& at, const BodyMass& mass,
                          const VehicleInput& input, const VehicleEngine& engine, const VehicleOutput& output) {
            // Worked out once for the car, from the fastest driven wheel of the step before.
            const float torque = WheelTorque(engine, output.MaxWheelRotationSpeed, input.Throttle);
            // An inverse mass of 0 means a body that nothing moves. It is handed on as 0, not as a
            // division by zero.
            const float kilograms = mass.InverseMass > 0 ? 1 / mass.InverseMass : 0;
            for (VehicleWheel& wheel : wheels) HandOver(wheel, at, input, kilograms, torque);
        });
    }
};
SYSTEM(VehicleToWheelsSystem).In<FixedStepGroup>().Last();

struct WheelSimulationSystem : System {
    SprungCars<VehicleWheel, const LocalTransform, const BodyVelocity, const BodyMass, const CustomVehicleData,
               const VehicleInput, const VehicleOutput, const SpeedComponent, Maybe<const CarExplodeRequestedTag>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([now = static_cast<float>(Time().Elapsed), step = Time().Delta](
                           Elements<VehicleWheel> wheels, const LocalTransform& at, const BodyVelocity& velocity,
                           const BodyMass& mass, const CustomVehicleData& data, const VehicleInput& input,
                           const VehicleOutput& output, const SpeedComponent& speed, const CarExplodeRequestedTag* burnt) {
            // A blocked spring still carries three times its share of the car: the outer ones need that in a bend.
            const float share = WheelSimulation::Gravity * step / (mass.InverseMass * static_cast<float>(wheels.size()));
            // Restart sets BlockTime, and until then no spring may push harder than this. If
            // Gravity were 10, a car of 1200 kg on four wheels with a step of 0.02 s would have a
            // share of 60 N s and a limit of 180. Afterwards there is no limit.
            const float strongest = output.BlockTime > now ? share * 3 : INFINITY;
            const WheelSimulation::Car car{at,        velocity,        mass, data, input.Steering, speed.CurrentLimit,
                                           strongest, burnt != nullptr};
            for (VehicleWheel& wheel : wheels) WheelSimulation::Step(wheel, car, step);
        });
    }
};
SYSTEM(WheelSimulationSystem).In<PhysicsSimGroup>();

struct VehicleApplyImpulseSystem : System {
    SprungCars<BodyVelocity, VehicleOutput, SpeedComponent, VelocityComponent, const VehicleWheel, const LocalTransform,
               const BodyMass>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([](BodyVelocity& body, VehicleOutput& output, SpeedComponent& speed, VelocityComponent& velocity,
                          std::span<const VehicleWheel> wheels, const LocalTransform& at, const BodyMass& mass) {
            // Starting from 0, it passes over wheels that turn backwards; WheelTorque then reads
            // its curve at 0.
            output.MaxWheelRotationSpeed = 0;
            // Gravity is still to come in this step: with the springs' impulses, a car that stands would seem to rise.
            Vec3 ofSprings = Zero;
            for (const VehicleWheel& wheel : wheels) {
                if (wheel.Controllable.DriveRate > 0)
                    output.MaxWheelRotationSpeed = std::max(output.MaxWheelRotationSpeed, wheel.Output.RotationSpeed);
                // Stands after the rotation speed on purpose: a driven wheel in the air still
                // tells the engine how fast it turns, but pushes nothing.
                if (!wheel.Contact.IsInContact) continue;
                ApplyImpulse(body, mass, at, wheel.Output.SuspensionImpulse + wheel.Output.FrictionImpulse,
                             wheel.Contact.Point + Up * wheel.Wheel.ApplyImpulseOffset);
                ofSprings += wheel.Output.SuspensionImpulse * mass.InverseMass;
            }
            // Only the published velocity lacks the springs' part; the body keeps it. Four springs
            // of 60 N s under 1200 kg would otherwise show as 0.2 m/s upwards.
            velocity.Value = body.Linear - ofSprings;
            // Turns the velocity into the axes of the car, where z points ahead and is negative
            // when it reverses.
            output.LocalVelocity = Conjugate(at.Rotation) * velocity.Value;
            speed.Value = std::abs(output.LocalVelocity.z);
        });
    }
};
// Applies the impulses of the same step, so the wheels must be done first.
SYSTEM(VehicleApplyImpulseSystem).In<PhysicsSimGroup>().After<WheelSimulationSystem>();

// Without BodySmoothingTag a car counts as not alive: its springs hang slack, and it lies on its hull.
struct WheelContactSystem : System {
    SprungCars<VehicleWheel, Maybe<const BodySmoothingTag>> cars_{Required};

    void OnUpdate() override {
        cars_.Parallel(
            [&physics = PhysicsWorld::Of(GetWorld())](Elements<VehicleWheel> wheels, const BodySmoothingTag* isAlive) {
                for (VehicleWheel& wheel : wheels) {
                    // Without the tag no ray is cast. The contact keeps its last point and normal
                    // and gets the full length of the spring.
                    if (isAlive) FindGround(wheel, physics);
                    else wheel.Contact = {true, wheel.Contact.Point, wheel.Contact.Normal, wheel.Wheel.SuspensionLength};
                }
            });
    }
};
SYSTEM(WheelContactSystem).In<RaycastGroup>().WithWorld();

// Tells the drawing how the wheels stand. They all turn as the first does.
struct WheelTransformSystem : System {
    SprungCars<CarWheelsComponent, WheelLiftComponent, const OuterAxlesComponent, const VehicleWheel, const VehicleInput,
               const CustomSteeringData>
        cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([](CarWheelsComponent& shown, WheelLiftComponent& lift, const OuterAxlesComponent& axles,
                          std::span<const VehicleWheel> wheels, const VehicleInput& input, const CustomSteeringData& steering) {
            // The next line reads the first wheel.
            if (wheels.empty()) return;
            shown = {.Spin = wheels[0].Output.Rotation, .Steering = input.Steering * steering.MaxSteeringAngle};
            for (const VehicleWheel& wheel : wheels) {
                const Vec3& top = wheel.Origin.Value;
                const int side = top.x > 0;
                // Above 0 when the spring is pressed in further than at rest: a rest length of 0.2
                // m and 0.15 m now lift the wheel by 0.05 m.
                const float height = wheel.Origin.RestLength - wheel.Contact.CurrentSuspensionLength;
                // Lift holds the front axle at 0 and 1 and the rear at 2 and 3, the side with x
                // above 0 second. Wheels between them are not stored. With a single axle both
                // conditions hold, and it fills both pairs.
                if (top.z == axles.Value[0]) lift.Value[side] = height;
                if (top.z == axles.Value[1]) lift.Value[2 + side] = height;
            }
        });
    }
};
SYSTEM(WheelTransformSystem).In<BeforeTransformGroup>();

// WheelContactSystem is not in this list; its registration says WithWorld.
void VehiclePhysics::CreateSystems() {
    const auto create = []<typename... Systems>() { (DefaultWorldUtils::DefaultWorld().CreateSystem<Systems>(), ...); };
    create.operator()<VehicleInputSystem, VehicleToWheelsSystem, WheelSimulationSystem, VehicleApplyImpulseSystem,
                      WheelTransformSystem>();
}

// Sets the state that the wheels carry from step to step afresh from the place and velocity of the
// car, as if it had been rolling there all along. A car without springs is left as it is.
void VehiclePhysics::Restart(EntityManager& entities, Entity car, float now) {
    constexpr float BlockedSeconds = 0.3f;
    if (!entities.Has<VehicleWheel>(car)) return;
    const LocalTransform at = entities.Get<LocalTransform>(car);
    const Vec3 velocity = Conjugate(at.Rotation) * entities.Get<VelocityComponent>(car).Value, up = at.Rotation * Up;
    entities.Edit<VehicleOutput>(car) = {.LocalVelocity = velocity, .BlockTime = now + BlockedSeconds};
    for (VehicleWheel& wheel : entities.Buffer<VehicleWheel>(car)) {
        // Until the first cast the wheel is taken to stand on the road, or the car would drop and bob.
        const Vec3 top = at.Position + at.Rotation * wheel.Origin.Value;
        // HandOver measures from here how far the wheel has come. An old place would throw the
        // contact point far off in the next step.
        wheel.Input.World = {top, at.Rotation};
        wheel.Contact = {true, top - up * (wheel.Origin.RestLength + wheel.Wheel.Radius), up, wheel.Origin.RestLength};
        // The speed of a wheel that rolls without slipping: 15 m/s at a radius of 0.3 m are 50
        // rad/s. At 0 the tyres would drag on the car until they had caught up.
        wheel.Output = {.RotationSpeed = velocity.z / wheel.Wheel.Radius};
    }
    // The driver has had his feet on the pedals all along. His steering is left from before the body was parked.
    VehicleInput& input = entities.Edit<VehicleInput>(car);
    // From Braking, one call of PedalsFor finds the right pedal: throttle if the request agrees
    // with the direction of travel, otherwise the brake.
    input = {.ThrottleMode = ThrottleMode::Braking};
    // At 4 full ways a second or more, one second brings each pedal all the way to its target. The
    // share of 0 leaves the steering straight.
    if (const auto* request = entities.TryGet<VehicleInputReader>(car))
        Follow(input, *request, /*steeringShare=*/0, velocity.z, /*seconds=*/1);
}

// The deceleration in m/s² that the brakes add with the pedal fully down. Four wheels of 3000 N
// with a BrakeRate of 1 and a curve value of 0.8 make 9600 N, which for 1200 kg is 8 m/s².
float VehiclePhysics::BrakePowerOf(std::span<const VehicleWheel> wheels, const BodyMass& mass) {
    constexpr float Slip = 10;  // that of a braked wheel is the car's speed
    float force = 0;
    for (const VehicleWheel& wheel : wheels)
        force += wheel.Wheel.BrakeFrictionValue * wheel.Controllable.BrakeRate * wheel.Friction.Longitudinal->Evaluate(Slip);
    return force * mass.InverseMass;
}

}  // namespace city
