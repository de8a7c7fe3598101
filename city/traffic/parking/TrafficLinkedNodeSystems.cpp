#include "city/core/Groups.h"
#include "city/graph/Configs.h"
#include "city/pedestrians/PedestrianInitUtils.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/vehicles/InteractCarUtils.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

// A car books the place that it heads for, does there what the place is for, and frees it when it has left or is gone.
namespace city {

struct TrafficFindNextTrafficNodeSystem;
struct TrafficFixedRouteSwitchTargetNodeSystem;

struct TrafficEnteringLinkedNodeEventSystem : System {
    Query<Touch<TrafficEnteringTriggerNodeTag>, const TrafficDestinationComponent,
          On<TrafficTag, HasDriverTag, TrafficEnteringTriggerNodeTag>, Absent<TrafficNodeLinkedComponent>,
          Absent<TrafficWagonComponent>>
        cars_{Required};

    void OnCreate() override { RequireSingleton<TrafficRoadConfigReference>(); }
    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, Touch<TrafficEnteringTriggerNodeTag> entering, const TrafficDestinationComponent& to) {
            // The car may have taken a place on its arrival in this frame. It takes the next place once it has left this one.
            if (TrafficPlaces::Holds(Entities(), car, to.CurrentNode)) return;
            entering.Switch(false);
            TrafficPlaces::Take(Entities(), commands, car, to.DestinationNode);  // else it tries again when it is there
        });
    }
};
SYSTEM(TrafficEnteringLinkedNodeEventSystem).In<TrafficProcessNodeGroup>().After<TrafficFindNextTrafficNodeSystem>();

struct TrafficProcessEntereredTriggerTrafficNodeSystem : System {
    Query<Touch<TrafficEnteredTriggerNodeTag>, TrafficStateComponent, Touch<TrafficIdleTag>,
          On<TrafficTag, TrafficEnteredTriggerNodeTag>>
        cars_{Required};
    Singleton<SoundEventQueue> sounds_;
    MaybeSetting<CarSharedDataConfigReference> models_;
    MaybeSetting<TrafficParkingConfigReference> parking_;
    MaybeSetting<PedestrianGeneralSettingsReference> features_;
    MaybeSetting<PedestrianSettingsReference> people_;

    struct Arrival {
        Entity Car, Place;
        TrafficStateComponent& State;
        Touch<TrafficIdleTag> Idle;
    };

    void OnCreate() override { RequireSingleton<TrafficRoadConfigReference>(); }
    void OnUpdate() override {
        EntityManager& entities = Entities();
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, Touch<TrafficEnteredTriggerNodeTag> entered, TrafficStateComponent& state,
                       Touch<TrafficIdleTag> idle) {
            entered.Switch(false);
            const Arrival arrival{car, TrafficPlaces::PlaceOf(entities, car), state, idle};
            if (!TrafficPlaces::Take(entities, commands, car, arrival.Place)) {
                TrafficStateExtension::RemoveIdleState(state, idle, TrafficIdleState::Parking);
                return;
            }
            const TrafficNodeType type = entities.Get<TrafficNodeSettingsComponent>(arrival.Place).TrafficNodeType;
            if (type == TrafficNodeType::TrafficPublicStop) StopAt(commands, arrival);
            else if (type == TrafficNodeType::Parking) Park(commands, arrival);
        });
    }

    void StopAt(CommandBuffer& commands, const Arrival& at) const {
        TrafficStateExtension::AddIdleState<TrafficPublicIdleComponent>(commands, at.Car, at.State, at.Idle,
                                                                        TrafficIdleState::PublicTransportStop);
        TrafficPlaces::SwitchBoarding(Entities(), at.Place, true);
    }

    // A car that has appeared in its place has no driver to get out.
    void Park(CommandBuffer& commands, const Arrival& at) const {
        EntityManager& entities = Entities();
        if (entities.Has<HasDriverTag>(at.Car)) {
            InteractCarUtils::ExitCar({models_.Get(), *sounds_, entities.Get<CarModelComponent>(at.Car).Value,
                                       entities.Get<LocalTransform>(at.Car).Position});
        }
        commands.Remove<HasDriverTag>(at.Car);
        commands.Remove<CarEngineStartedTag>(at.Car);
        commands.Remove<CarCustomEnginePitchTag>(at.Car);
        if (!entities.Has<TrafficParkedComponent>(at.Car)) commands.Add<TrafficParkedComponent>(at.Car);
        TrafficPlaces::HoldStill(entities, at.Car);
        entities.Edit<TrafficDestinationComponent>(at.Car).CurrentNode = {};
        if (auto* held = entities.TryEdit<TrafficStuckInfoComponent>(at.Car)) *held = {};

        TrafficStateExtension::AddIdleState(at.State, at.Idle, TrafficIdleState::Parking);
        const Entity door = entities.Get<TrafficNodeCapacityComponent>(at.Place).PedestrianNodeEntity;
        if (WaitsForPedestrian(door)) LeaveToPedestrians(commands, at.Car, door);
        else {
            TrafficStateExtension::AddIdleState<TrafficIdleParkingNodeProcessComponent>(commands, at.Car, at.State, at.Idle,
                                                                                        TrafficIdleState::IdleNode);
        }
    }

    // Where nobody can come on foot, a car leaves after a while all the same.
    bool WaitsForPedestrian(Entity door) const {
        return parking_ && parking_->ParkingIdleType == ParkingIdleType::WaitForPedestrian && features_ &&
               features_->HasPedestrian && people_ && people_->HasRig && Entities().Has<NodeCapacityComponent>(door);
    }

    // The driver walks away, and the next one who chooses the node takes the car.
    void LeaveToPedestrians(CommandBuffer& commands, Entity car, Entity door) const {
        Entities().Edit<NodeCapacityComponent>(door).Leave();
        if (!Entities().Has<HasDriverTag>(car)) return;
        ParkingSpawnHelper::Spawn(commands, Entities(),
                                  {.Seed = GetSeed(static_cast<float>(Time().Elapsed), car.Index), .SpawnPointEntity = door});
    }
};
SYSTEM(TrafficProcessEntereredTriggerTrafficNodeSystem)
    .In<TrafficProcessNodeGroup>()
    .After<TrafficEnteringLinkedNodeEventSystem, TrafficFixedRouteSwitchTargetNodeSystem>();

// Frees the places of cars that are gone, and of those that have driven on or were sent elsewhere.
struct TrafficCleanLinkedNodeSystem : System {
    Query<const TrafficNodeLinkedComponent, Maybe<const TrafficDestinationComponent>, Maybe<const LocalToWorld>,
          NotOn<TrafficIdleTag>, Absent<TrafficAccurateAligmentCustomMovementTag>, Absent<TrafficParkedComponent>,
          NotOn<TrafficEnteredTriggerNodeTag>>
        cars_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, const TrafficNodeLinkedComponent& link, const TrafficDestinationComponent* to,
                       const LocalToWorld* at) {
            const bool needsIt =
                to ? link.LinkedPlace == to->DestinationNode || TrafficPlaces::Holds(Entities(), car, to->CurrentNode)
                   : at && StandsIn(link.LinkedPlace, at->Position);
            if (!needsIt) TrafficPlaces::GiveBack(Entities(), commands, car);
        });
    }

    // One that keeps to no path, such as the player's.
    bool StandsIn(Entity place, const Vec3& car) const {
        constexpr float Near = 2;  // metres
        const auto* node = Entities().TryGet<const LocalToWorld>(place);
        return node && Length(Flat(node->Position - car)) < Near;
    }
};
SYSTEM(TrafficCleanLinkedNodeSystem).In<CleanupGroup>();

}  // namespace city
