#include "city/core/Groups.h"
#include "city/npc/Components.h"
#include "city/npc/orders/Steering.h"
#include "city/pedestrians/Components.h"
#include "city/player/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

bool IsAt(const Vec3& position, const Vec3& destination) {
    constexpr float Near = 0.2f, SameFloor = 1;
    return LengthSquared(Flat(destination - position)) < Near * Near && std::abs(destination.y - position.y) < SameFloor;
}

// A path counts as walked a little before its end, so the last steps go straight.
Vec2 InputOnWay(const Vec3& from, const Vec3& destination, const NavAgentSteeringComponent& steering) {
    constexpr float LastSteps = 0.6f;
    if (steering.HasSteeringTarget()) return InputTowards(from, steering.SteeringTargetValue);
    return LengthSquared(Flat(destination - from)) < LastSteps * LastSteps ? InputTowards(from, destination) : Vec2(0);
}

}  // namespace

// Walks those who were sent somewhere. Without a path they stand and wait for one.
struct NpcCustomTargetHandlerSystem : System {
    Query<LocalTransform, InputComponent, NpcCustomDestinationComponent, const NavAgentSteeringComponent,
          Absent<NpcShouldEnterCarTag>>
        sent_{Required};

    void OnUpdate() override {
        sent_.Parallel([](LocalTransform& at, InputComponent& input, NpcCustomDestinationComponent& order,
                          const NavAgentSteeringComponent& steering) {
            if (order.HasArrived) return;
            order.HasArrived = IsAt(at.Position, order.Destination);
            input.MovingInput = order.HasArrived ? Vec2(0) : InputOnWay(at.Position, order.Destination, steering);
            if (!order.HasArrived || order.DstRotation == Identity) return;
            at.Rotation = order.DstRotation;
            input.ShootDirection = Zero;  // it would turn back to what it aimed at
        });
    }
};
SYSTEM(NpcCustomTargetHandlerSystem).In<SimulationGroup>();

}  // namespace city
