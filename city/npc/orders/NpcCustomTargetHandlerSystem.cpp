/*
 * Brings characters with an order to their destination and turns them as the order asks. As long
 * as there is a steering target they follow the path, then they walk the last bit straight, and if
 * they are still far off they wait and ask for a path. HasArrived ends the work until somebody
 * clears it, and then the character walks back.
 */
#include "city/core/Groups.h"
#include "city/npc/Components.h"
#include "city/npc/Steering.h"
#include "city/pedestrians/Components.h"
#include "city/player/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct NpcGroundStateSystem;

namespace {

bool IsAt(const Vec3& position, const Vec3& destination) {
    constexpr float Near = 0.2f, SameFloor = 1;
    // The height is checked apart, so that somebody on the floor above or below has not arrived.
    return LengthSquared(Flat(destination - position)) < Near * Near && std::abs(destination.y - position.y) < SameFloor;
}

}  // namespace

// Walks those who were sent somewhere.
struct NpcCustomTargetHandlerSystem : System {
    Query<LocalTransform, const CircleColliderComponent, InputComponent, NpcCustomDestinationComponent,
          const NavAgentSteeringComponent, NavWaypointElement, Touch<UpdateNavTargetTag>, Absent<NpcShouldEnterCarTag>>
        sent_{Required};
    Setting<NavAgentConfigReference> config_;
    Singleton<CarHashMap> cars_;

    void OnUpdate() override {
        sent_.Parallel([&](LocalTransform& at, const CircleColliderComponent& collider, InputComponent& input,
                           NpcCustomDestinationComponent& order, const NavAgentSteeringComponent& steering,
                           Elements<NavWaypointElement> path, Touch<UpdateNavTargetTag> request) {
            // From here on the input is left alone, so others may move or aim the character.
            if (order.HasArrived) return;
            const auto walkTo = [&](const Vec3& point) {
                input.MovingInput = InputRoundCars(*cars_->Cars, *config_, at.Position, point, collider.Radius);
            };
            // Arrival is checked before the steering, or a leftover steering target would lead him
            // on past his place.
            order.HasArrived = IsAt(at.Position, order.Destination);
            if (order.HasArrived) Stand(order, at, input);
            else if (steering.HasSteeringTarget()) {
                input.MovingInput =
                    InputAlongPath(*cars_->Cars, *config_, at.Position, steering.SteeringTargetValue, path, collider.Radius);
            } else if (IsPathDone(at.Position, order.Destination)) walkTo(order.Destination);
            else input.MovingInput = {}, request.Switch(true);  // until a path is found
        });
    }

    // A path counts as walked a little before its end. The last steps go straight.
    static bool IsPathDone(const Vec3& position, const Vec3& destination) {
        constexpr float LastSteps = 0.6f;
        // With 0.5 m to go and no steering target he is not there yet, as 0.25 is more than 0.04,
        // but 0.25 is less than 0.36, so he walks straight and asks for no path.
        return LengthSquared(Flat(destination - position)) < LastSteps * LastSteps;
    }
    static void Stand(const NpcCustomDestinationComponent& order, LocalTransform& at, InputComponent& input) {
        input.MovingInput = {};
        // Identity stands for an order without a rotation, and he keeps the way he faces.
        if (order.DstRotation == Identity) return;
        at.Rotation = order.DstRotation;
        input.ShootDirection = Zero;  // it would turn back to what it aimed at
    }
};
SYSTEM(NpcCustomTargetHandlerSystem).In<SimulationGroup>().After<NpcGroundStateSystem>();

}  // namespace city
