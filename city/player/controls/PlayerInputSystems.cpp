#include "city/player/PlayerInputSystems.h"

#include "city/core/Components.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "engine/physics/RigidBody.h"

namespace city {

SYSTEM(PlayerInputSystem).In<InitGroup>();
SYSTEM(PlayerVehicleInputSystem).In<MainThreadInitGroup>();

void PlayerInputSystem::Initialize(const IMotionInput& input, IShootTargetProvider& shootTargetProvider) {
    input_ = &input;
    shootTargetProvider_ = &shootTargetProvider;
    Enabled = true;
}

void PlayerInputSystem::OnUpdate() {
    characters_.Each([&](InputComponent& wanted, const LocalTransform& at) {
        const Vec3 way = input_->MovementInput();
        wanted.ShootDirection = shootTargetProvider_->GetShootDirection(at.Position).value_or(Zero);
        wanted.ShootInput = input_->FireInput();
        wanted.MovingInput = {way.x, way.z};
    });
}

void PlayerVehicleInputSystem::Initialize(const ICarMotionInput& input) {
    input_ = &input;
    Enabled = true;
}

// A driver who has come to a halt keeps his foot on the brake, so that the car soon stands again when another one strikes it.
bool PlayerVehicleInputSystem::HoldsBrake(float throttle, float speed) {
    constexpr float Standing = 0.3f;  // m/s
    return holdsBrake_ = throttle == 0 && (holdsBrake_ || speed < Standing);
}

// A car whose engine is being stopped, or that nobody drives, keeps its last input. A driver who wants to get out brakes first.
void PlayerVehicleInputSystem::OnUpdate() {
    const bool wantsOut = request_ && request_->EnterCarState == EnterCarState::Leave;
    if (driven_.Count() == 0) holdsBrake_ = false;
    driven_.Each([&](VehicleInputReader& controls, const LocalTransform& at, const SpeedComponent& speed) {
        if (wantsOut) return void(controls = VehicleInputReader::GetBrake());
        const Vec2 wanted = input_->GetMovementInput(at.Rotation * Forward);
        const bool holdsBrake = HoldsBrake(wanted.y, std::abs(speed.Value));
        controls = {.Throttle = wanted.y, .SteeringInput = wanted.x, .HandbrakeInput = input_->Brake() || holdsBrake};
    });
    parked_.Each([](VehicleInputReader& controls) { controls = VehicleInputReader::GetBrake(); });
}

// In the hybrid world a car of the player is moved by the physics of its scene object, also once it was left.
struct PlayerCarSceneSyncVelocitySystem : System {
    Query<const SceneObjectLink, VelocityComponent, SpeedComponent, Any<PlayerTag, PlayerPhysicsShapeComponent>> cars_{
        Required};

    void OnUpdate() override {
        cars_.Each([](const SceneObjectLink& link, VelocityComponent& velocity, SpeedComponent& speed) {
            const RigidBody* body = link.Object ? link.Object->Get<RigidBody>() : nullptr;
            if (!body) return;
            velocity.Value = body->Velocity();
            speed.Value = std::abs(Dot(velocity.Value, body->Owner().Forward()));
        });
    }
};
SYSTEM(PlayerCarSceneSyncVelocitySystem).In<SceneSyncGroup>();

}  // namespace city
