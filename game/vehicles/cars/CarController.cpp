/*
 * Moves a car on the one machine that simulates it, and shows it on all clients. In each step the
 * inputs come from the person at the wheel, from the AI, or are cleared, and Drive turns them into
 * torque, brakes and steer angle. In each frame that machine also puts its inputs and lights into
 * signs, from which the others take steering and throttle. Wheels and lights are then shown by the
 * same code on either side, so signs must be kept up to date even where the car is driven.
 */
#include "game/vehicles/CarController.h"

#include "engine/base/Damping.h"
#include "engine/input/Input.h"
#include "engine/net/NetworkTransform.h"
#include "engine/net/Networked.h"
#include "engine/physics/Contact.h"
#include "engine/physics/RigidBody.h"
#include "engine/physics/WheelCollider.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Values.h"
#include "engine/scene/Stage.h"
#include "game/rig/InputHandler.h"
#include "game/screens/Attention.h"
#include "game/vehicles/CarHorn.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/VehicleHealth.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

COMPONENT(CarController) {
    using T = CarController;
    field.Base<ChaseView>();
    field("motorForce", &T::motorForce).Range(0, 1e5).Unit("N m").Help("Of each rear wheel, from standing");
    field("breakForce", &T::breakForce).Range(0, 1e5).Unit("N m").Help("Of each wheel");
    field("maxSteerAngle", &T::maxSteerAngle).Range(0, 80).Unit("degrees").Help("At walking pace; less the faster it goes");
    field("topSpeed", &T::topSpeed).Range(1, 1000).Unit("km/h");
    field("frontWheels", &T::frontWheels).Help("The left one first");
    field("rearWheels", &T::rearWheels).Help("The same");
    field("hull", &T::hull).Help("Its mesh, with the material SprungCar");
    field("HeadLightsOn", &T::HeadLightsOn);
    field("driveBackwardsLights", &T::driveBackwardsLights);
    field("SteeringWheel", &T::SteeringWheel);
    field("isPoliceCar", &T::isPoliceCar);
    field("LightbarOn", &T::LightbarOn);
    field("PoliceSirenSound", &T::PoliceSirenSound);
    field("SyncInputTime", &T::SyncInputTime).Range(0, 10).Unit("s").Help("At least, between two reports of what is pressed");
    field("CarHornID", &T::CarHornID).Help("0 to 2");
    field("CarHornSoundPrefab", &T::CarHornSoundPrefab).Help("A template with a CarHorn");
}
NETWORKED(CarController, "CarController") {
    net.Variable(&CarController::signs);
    net.Command<&CarController::CmdSendInputToServer>();
    net.Command<&CarController::CmdHorn>();
    net.Call<&CarController::RpcHorn>();
}

void CarController::OnStartServer() {
    constexpr float Downhill = 1.5f;
    // In m/s: a topSpeed of 180 km/h allows 50 * 1.5 = 75. It is read once, so a later change of
    // topSpeed doesn't reach the NetworkTransform.
    if (NetworkTransform* motion = Owner().Get<NetworkTransform>()) motion->maxSpeed = topSpeed / 3.6f * Downhill;
}

void CarController::OnStart() {
    if (SteeringWheel) restOfSteeringWheel_ = SteeringWheel->LocalRotation();
}

// Driving

float CarController::MostSteering(float atWalkingPace, float speed) {
    constexpr float Wheelbase = 2.74f, Sideways = 9.5f;  // metres; m/s²
    // The angle at which the sideways acceleration, speed² / radius, comes to 9.5 m/s², where
    // radius is Wheelbase / tan(angle). At 10 m/s that is atan(26.03 / 100), about 14.6°, and at
    // 20 m/s about 3.7°. The 0.01 keeps a standing car from dividing by zero; atWalkingPace is the
    // limit there.
    return std::min(atWalkingPace, std::atan(Wheelbase * Sideways / std::max(0.01f, speed * speed)) * RadiansToDegrees);
}

void CarController::ReadInput() {
    const VehicleSync* seats = Owner().Get<VehicleSync>();
    const PlayerInteraction* driver = seats ? seats->Driver() : nullptr;
    const InputHandler* input = driver ? driver->Owner().Get<InputHandler>() : nullptr;
    if (!input) return;
    horizontalInput = std::clamp(input->driveInput.x, -1.0f, 1.0f);
    verticalInput = std::clamp(input->driveInput.y, -1.0f, 1.0f);
    isBreaking = input->brakeInput || input->jumpInput;
}

void CarController::OnStep() {
    if (!IsSimulatedHere(Owner())) return;
    if (canDrive) ReadInput();
    else if (!isControlledByCarAi) horizontalInput = verticalInput = 0, isBreaking = false;
    Drive(GetStage().Time.FixedStep);
}

// Its wheels are locked until somebody drives it. Where it can't slide off by itself, they give way to a heavy shove, so that
// nobody's way is barred for good.
void CarController::SetParked(bool isParked) {
    constexpr float Level = 0.99f;    // the height of its upwards axis, up to slopes of 8°
    constexpr float Slipping = 0.2f;  // of its grip: a saloon still holds on 13°
    isParked_ = isParked;
    const bool slips = isParked && Owner().Up().y > Level;
    // The grip is multiplied, not set, so each 0.2 has to be undone by exactly one 5. Only a
    // change may pass here; otherwise a parked car would lose more grip with every step.
    if (std::exchange(slips_, slips) == slips) return;
    for (const auto* wheels : {&frontWheels, &rearWheels})
        for (const Ref<WheelCollider>& wheel : *wheels) wheel->SetGrip(wheel->Grip() * (slips ? Slipping : 1 / Slipping));
}

void CarController::Drive(float seconds) {
    constexpr float Standing = 1, ReverseShare = 0.3f;  // m/s; of the top speed
    constexpr float RollingOut = 0.5f;                  // of its speed in a second
    constexpr float TurnOfWheels = 130;                 // degrees a second
    RigidBody* body = Owner().Get<RigidBody>();
    if (!body) return;
    const float speed = Dot(body->Velocity(), Owner().Forward());
    const bool hasDriver = canDrive || isControlledByCarAi;
    // Throttle against the way it rolls brakes first. Below 1 m/s the motor takes over, so the
    // same key stops the car and then drives it back.
    slowsDown_ = isBreaking || (verticalInput * speed < 0 && std::abs(speed) > Standing);

    // Nothing but the motor itself would level a car off: tyres roll without loss.
    const float fastest = topSpeed / 3.6f * (verticalInput < 0 ? ReverseShare : 1), share = speed / fastest;
    // The pull fades with the square of the speed. With a topSpeed of 50 m/s, 75% is left at 25
    // m/s and nothing at 50; backwards the end is at 15 m/s. Above it the maximum with 0 keeps the
    // motor from pulling the other way.
    const float torque = slowsDown_ ? 0 : motorForce * verticalInput * std::max(0.0f, 1 - share * share);
    // Once parked it stays so until it has a driver, even when a shove makes it faster than
    // Standing. A car left while rolling is parked only after it has slowed down.
    SetParked(!hasDriver && (isParked_ || std::abs(speed) < Standing));
    // isBreaking and parking take the full breakForce, throttle against the motion only its share:
    // -0.4 while rolling forwards gives 40%.
    const float brake = isBreaking || isParked_ ? breakForce : slowsDown_ ? breakForce * std::abs(verticalInput) : 0;
    body->SetDrag(verticalInput == 0 ? RollingOut : 0);

    if (hasDriver) GetOffSide(*body, seconds);

    const float wanted = MostSteering(maxSteerAngle, std::abs(speed)) * horizontalInput;
    // The wheels turn at a limited rate, so keys that jump from 0 to 1 don't jerk the car: 39° of
    // lock takes 0.3 s.
    currentSteerAngle += std::clamp(wanted - currentSteerAngle, -TurnOfWheels * seconds, TurnOfWheels * seconds);
    for (const Ref<WheelCollider>& wheel : frontWheels) {
        wheel->SetSteerAngle(currentSteerAngle);
        wheel->SetBrakeTorque(brake);
    }
    for (const Ref<WheelCollider>& wheel : rearWheels) {
        wheel->SetMotorTorque(torque);
        wheel->SetBrakeTorque(brake);
    }
}

// There no wheel reaches the ground. On its roof it burns instead.
void CarController::GetOffSide(RigidBody& body, float seconds) {
    const VehicleHealth* health = Owner().Get<VehicleHealth>();
    if (health && health->LiesOnRoof()) return;
    const float speed = std::max(Length(body.Velocity()), Length(body.AngularVelocity()));
    // The larger of moving and spinning speed goes in, so a car that spins on the spot doesn't
    // pass for one at rest.
    if (const auto roll = righting_.Step(body.Rotation(), speed, seconds)) body.SetAngularVelocity(*roll);
}

// Tyres roll only where they point, so a bumper that has met a wall or a corner would stay there until the car goes back. It
// scrapes along for a driver who steers away.
void CarController::OnContactStay(const Contact& contact) {
    constexpr float Creeping = 1.5f, Turning = 0.7f;  // m/s; radians a second
    constexpr float Steep = 0.5f;                     // the height of a normal
    RigidBody* body = Owner().Get<RigidBody>();
    if (!body || !IsSimulatedHere(Owner()) || isBreaking || Length(body->Velocity()) > Creeping) return;
    // Each point has to be on something steep, at the end towards which the throttle pushes, and
    // on the side away from which the driver steers. One point that fails this, such as a kerb
    // underneath, stops the help.
    const bool isAside = std::ranges::all_of(contact.Points, [&](const ContactPoint& each) {
        const Vec3 point = Owner().ToLocal(each.Point);
        return std::abs(each.Normal.y) < Steep && point.z * verticalInput > 0 && point.x * horizontalInput < 0;
    });
    // Backwards the product changes its sign, as the turn does. With both inputs at 1 and a turn
    // of 0.5 rad/s, 0.2 is added; at 0.9 nothing is, because this may only speed up the turn and
    // never slow it down.
    const float wanted = Turning * horizontalInput * verticalInput, missing = wanted - body->AngularVelocity().y;
    if (isAside && missing * wanted > 0) body->SetAngularVelocity(body->AngularVelocity() + Up * missing);
}

// Signs

// Whoever holds it brakes.
bool CarController::WasSpaceTapped() {
    constexpr double Longest = 0.25;  // s
    const double now = GetStage().Time.Now().Elapsed;
    if (Attention::WasPressedInPlay(Key::Space)) spaceFrom_ = now;
    // A release counts only with a press that was seen in play. Resetting to -INFINITY makes any
    // other release infinitely late, and so no tap.
    return Input::Current().WasReleased(Key::Space) && now - std::exchange(spaceFrom_, -INFINITY) <= Longest;
}

void CarController::ReadSwitches() {
    // Until somebody drives, and in his first frame too, the switches follow signs. So he takes
    // over the lights as they are, and a key pressed in that very frame already toggles them.
    if (!std::exchange(hasDriven_, canDrive)) wantsHeadLights_ = signs->areHeadLightsOn, wantsLightbar_ = signs->isLightbarOn;
    if (!canDrive) return;
    wantsHeadLights_ ^= Attention::WasPressedInPlay(Key::L);
    wantsLightbar_ ^= isPoliceCar && WasSpaceTapped();
    if (Attention::WasPressedInPlay(Key::H)) Send<&CarController::CmdHorn>();
}

void CarController::Announce() {
    constexpr float Reversing = -0.5f, Whole = 100;  // m/s
    const double now = GetStage().Time.Now().Elapsed;
    if (now < nextTick_) return;
    // Inputs from -1 to 1 become -100 to 100, which fits an int8_t. Rounding also keeps tiny
    // changes, such as 0.331 to 0.333, from being sent.
    const auto inHundredths = [](float share) { return static_cast<int8_t>(std::lround(share * Whole)); };
    const bool hasDriver = canDrive || isControlledByCarAi;
    // Without a driver all lights go out but the lightbar, which stays as it was switched.
    const CarSigns seen{.Steering = inHundredths(horizontalInput),
                        .Throttle = inHundredths(verticalInput),
                        .areHeadLightsOn = hasDriver && wantsHeadLights_,
                        .areBrakeLightsOn = hasDriver && slowsDown_,
                        .areReverseLightsOn = hasDriver && currentSpeed / 3.6f < Reversing,
                        .isLightbarOn = wantsLightbar_};
    // nextTick_ doesn't move here, so the first change after a quiet time goes out at once, and
    // only further ones wait for SyncInputTime.
    if (seen == *signs) return;
    nextTick_ = now + SyncInputTime;
    // Set here as well as on the server, so that the driver's own lights don't wait for the way
    // there and back.
    signs = seen;
    if (!isServer()) Send<&CarController::CmdSendInputToServer>(seen);
}

void CarController::CmdSendInputToServer(const CarSigns& now) { signs = now; }

void CarController::CmdHorn() {
    constexpr double Shortest = 0.25;  // s
    const double now = GetStage().Time.Now().Elapsed;
    // The limit is kept on the server, so it holds for players' commands and for AISensor, which
    // calls this directly.
    if (now < nextHorn_) return;
    nextHorn_ = now + Shortest;
    Send<&CarController::RpcHorn>();
}

void CarController::RpcHorn() { CarHorn::PlayCarHorn(CarHornSoundPrefab, CarHornID, Owner()); }

// Looks

void CarController::OnFrame() {
    // Comes first, because Announce, the steering of the other machines and ShowWheels all read
    // it. It is in km/h, and negative backwards.
    currentSpeed = Dot(VelocityOf(Owner()), Owner().Forward()) * 3.6f;
    if (IsSimulatedHere(Owner())) {
        ReadSwitches();
        Announce();
    } else {
        horizontalInput = static_cast<float>(signs->Steering) / 100;
        verticalInput = static_cast<float>(signs->Throttle) / 100;
        const float wanted = MostSteering(maxSteerAngle, std::abs(currentSpeed) / 3.6f) * horizontalInput;
        // Reports come only now and then, so the angle glides to the new value instead of jumping
        // with each one.
        currentSteerAngle = Lerp(currentSteerAngle, wanted, DampedShare(0.3f, GetStage().Time.Now().Delta));
    }
    if (!isClient()) return;
    ShowWheels();
    ShowLights();
}

// They are parts of the mesh, where they stand on height 0.
void CarController::ShowWheels() {
    static const ValueId WheelLift("_WheelLift"), OuterAxles("_OuterAxles");
    if (!hull || frontWheels.size() < 2 || rearWheels.size() < 2) return;
    const auto lift = [](const Ref<WheelCollider>& wheel) {
        const SceneObject& rest = wheel->Owner();
        // How far the suspension holds the wheel above its place of rest, along the upwards axis
        // of that place; negative when it hangs lower.
        return Dot(wheel->WorldPose().Position - rest.Position(), rest.Up());
    };
    const float radius = frontWheels.front()->Radius(), steering = currentSteerAngle * DegreesToRadians;
    // Radians: 36 km/h on a radius of 0.4 m turns it by 25 in a second. The remainder keeps the
    // angle within ±π, so a long drive costs it no precision.
    spin_ = std::remainder(spin_ + currentSpeed / 3.6f / radius * GetStage().Time.Now().Delta, 2 * Pi);
    hull->values[WheelLift] = Vec4(lift(frontWheels[0]), lift(frontWheels[1]), lift(rearWheels[0]), lift(rearWheels[1]));
    hull->values[OuterAxles] =
        Vec2(frontWheels.front()->Owner().LocalPosition().z, rearWheels.front()->Owner().LocalPosition().z);
    hull->values[StandardValue::WheelTurn] = spin_;
    hull->values[StandardValue::Steering] = steering;
    constexpr float TurnsOfTheWheel = 4;
    // Starts from the rest rotation each time, so no error piles up. 30° at the wheels show as
    // 120° here.
    if (SteeringWheel)
        SteeringWheel->SetLocalRotation(restOfSteeringWheel_ * AngleAxis(-currentSteerAngle * TurnsOfTheWheel, Forward));
}

void CarController::ShowLights() {
    const auto show = [](const Ref<SceneObject>& object, bool isOn) {
        if (object && object->IsActive() != isOn) object->SetActive(isOn);
    };
    if (hull) hull->values[StandardValue::Braking] = signs->areBrakeLightsOn ? 1.0f : 0.0f;
    show(HeadLightsOn, signs->areHeadLightsOn);
    show(driveBackwardsLights, signs->areReverseLightsOn);
    show(LightbarOn, signs->isLightbarOn);
    const VehicleSync* seats = Owner().Get<VehicleSync>();
    // The siren falls silent when nobody sits at the wheel, though the lightbar may stay on.
    show(PoliceSirenSound, signs->isLightbarOn && seats && seats->Driver());
}

}  // namespace game
