#include "city/core/Components.h"
#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/npc/Locomotion.h"
#include "city/npc/Steering.h"
#include "engine/entities/System.h"

namespace city {

// Moves the bodies of characters: those of players and those that choose their own way.
struct NpcControllerSystem : System {
    LiveBodies<const InputComponent, const NpcStateComponent, const NpcCombatStateComponent, LocalTransform, BodyVelocity,
               AnimatorMovementComponent, const CircleColliderComponent, Maybe<VelocityComponent>, Maybe<HeadwayComponent>,
               Maybe<const AliveTag>, On<NpcTag>>
        bodies_{Required};
    Singleton<CarHashMap> cars_;
    MaybeSingleton<NpcHashMap> people_;
    Singleton<StandingProps> props_;

    void OnUpdate() override {
        constexpr float Foresight = 0.8f;  // seconds
        const float seconds = Time().Delta;
        const CarGrid& cars = *cars_->Cars;
        bodies_.Parallel([&, seconds](Entity self, const InputComponent& input, const NpcStateComponent& state,
                                      const NpcCombatStateComponent& combat, LocalTransform& at, BodyVelocity& velocity,
                                      AnimatorMovementComponent& gait, const CircleColliderComponent& collider,
                                      VelocityComponent* known, HeadwayComponent* headway, const AliveTag* isAlive) {
            if (!state.IsGrounded) {
                velocity.Linear = AirborneVelocity(velocity.Linear, state.IsLanded);
            } else {
                const bool isSlowed = combat.IsShooting && combat.ReducationFactor != 0;
                const bool rests =
                    headway && RestsFromTrying(*headway, at.Position, /*wantsToGo=*/input.MovingInput != Vec2(0), seconds);
                Vec3 wish(input.MovingInput.x, 0, input.MovingInput.y);
                if (people_) {
                    wish = ThroughPedestrians(Entities(), *people_->NpcMultiHashMap, at.Position, collider.Radius, wish,
                                              gait.RunningSpeed);
                }
                const LocomotionStep step = Walk({.Aim = isAlive ? ShotOf(input) : Zero,
                                                  .Way = !isAlive || rests ? Zero
                                                         : headway         ? AnotherWay(*headway, wish)
                                                                           : wish,
                                                  .Facing = at.Forward(),
                                                  .Place = at.Position,
                                                  .SpeedFactor = isSlowed ? combat.ReducationFactor : 1,
                                                  .Seconds = seconds},
                                                 gait);
                if (step.Rotation) at.Rotation = *step.Rotation;
                // Its velocity is set anew in each step, with which it would push along whatever stands there. A player may
                // push through the band, and run before a car.
                const bool looksOut = headway != nullptr;
                Vec3 way = step.Velocity;
                if (people_) {
                    way = SlideAlongPeople(*people_->NpcMultiHashMap, self, at.Position, collider.Radius, way, seconds,
                                           /*alongCharacters=*/looksOut);
                }
                way = SlideAlongCars(cars, at.Position, collider.Radius, way, seconds, looksOut ? Foresight : 0);
                way = looksOut ? WalkRoundProps(*props_->All, at.Position, collider.Radius, way, seconds)
                               : SlideAlongProps(*props_->All, at.Position, collider.Radius, way, seconds);
                velocity = {.Linear = AlongGround(way, state.GroundNormal, seconds)};
            }
            if (known) known->Value = velocity.Linear;
        });
    }

    // Up and down slopes, and without what gravity is about to pull it downhill in this step.
    static Vec3 AlongGround(const Vec3& way, const Vec3& normal, float seconds) {
        constexpr float Gravity = 9.81f, Steepest = 0.7f;
        if (normal.y < Steepest) return way;
        return way - Up * (Dot(way, normal) / normal.y) + (Up - normal * normal.y) * (Gravity * seconds);
    }

    // Bodies have no friction, or the ground would slow down who walks. So who has come down is held where it is.
    static Vec3 AirborneVelocity(const Vec3& velocity, bool isLanded) {
        constexpr float FallSpeed = 9.81f;
        return isLanded ? Vec3(0, velocity.y, 0) : Vec3(velocity.x, -FallSpeed, velocity.z);
    }
};
SYSTEM(NpcControllerSystem).In<FixedStepGroup>();

}  // namespace city
