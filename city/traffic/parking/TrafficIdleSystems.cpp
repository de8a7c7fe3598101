#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/vehicles/InteractCarUtils.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

// Cars that rest for a while, at an idle node or in a parking place, and how they go on.
namespace city {

struct TrafficWaitForChangeLaneEventSystem;

using namespace TrafficStateExtension;

// The first call draws the time, between the shortest and the longest.
static bool IsOver(auto& rest, Vec2 seconds, Entity car, const FrameTime& time) {
    const float now = static_cast<float>(time.Elapsed);
    if (std::exchange(rest.Activated, true)) return now >= rest.DeactivateTimestamp;
    rest.DeactivateTimestamp = now + GetRandomValue(seconds.x, seconds.y, now, car.Index);
    return false;
}

struct TrafficIdleAtNodeSystem : System {
    Query<TrafficIdleNodeProcessComponent, TrafficStateComponent, Touch<TrafficIdleTag>, On<TrafficTag>> cars_{Required};

    void OnUpdate() override {
        constexpr Vec2 IdleTime{5, 10};
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each(
            [&](Entity car, TrafficIdleNodeProcessComponent& rest, TrafficStateComponent& state, Touch<TrafficIdleTag> idle) {
                AddIdleState(state, idle, TrafficIdleState::IdleNode);
                if (IsOver(rest, IdleTime, car, Time()))
                    RemoveIdleState<TrafficIdleNodeProcessComponent>(commands, car, state, idle, TrafficIdleState::IdleNode);
            });
    }
};
SYSTEM(TrafficIdleAtNodeSystem).In<StructuralSystemGroup>().WithWorld();

// Calls a driver for a parked car whose time is up, whatever has become of its place.
struct TrafficIdleAtParkingNodeSystem : System {
    Query<TrafficIdleParkingNodeProcessComponent, TrafficStateComponent, Touch<TrafficIdleTag>, On<TrafficTag>> cars_{Required};
    MaybeSetting<TrafficParkingConfigReference> config_;

    void OnUpdate() override {
        const Vec2 seconds = config_ ? config_->IdleDuration : TrafficParkingConfig().IdleDuration;
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, TrafficIdleParkingNodeProcessComponent& rest, TrafficStateComponent& state,
                       Touch<TrafficIdleTag> idle) {
            if (!IsOver(rest, seconds, car, Time())) return;
            commands.Add<ParkingDriverRequestTag>(car);
            RemoveIdleState<TrafficIdleParkingNodeProcessComponent>(commands, car, state, idle, TrafficIdleState::IdleNode);
        });
    }
};
SYSTEM(TrafficIdleAtParkingNodeSystem).In<MainThreadEventGroup>().After<TrafficWaitForChangeLaneEventSystem>();

// The driver gets in. The car knows its way out since it arrived.
struct EnterParkingCarSystem : System {
    Query<const CarModelComponent, const LocalTransform, TrafficStateComponent, Touch<TrafficIdleTag>,
          Maybe<const InViewOfCameraTag>, On<ParkingDriverRequestTag, AliveTag>>
        cars_{Required};
    Singleton<SoundEventQueue> sounds_;
    MaybeSetting<CarSharedDataConfigReference> models_;
    MaybeSetting<CarIgnitionConfigReference> ignition_;

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, const CarModelComponent& model, const LocalTransform& at, TrafficStateComponent& state,
                       Touch<TrafficIdleTag> idle, const InViewOfCameraTag* inView) {
            InteractCarUtils::EnterCar(commands, car, {models_.Get(), *sounds_, model.Value, at.Position},
                                       {.InViewOfCamera = inView != nullptr, .Ignite = ignition_ && ignition_->HasIgnition});
            RemoveIdleState(state, idle, TrafficIdleState::Parking);
            commands.Remove<ParkingDriverRequestTag>(car);
            if (const auto* link = Entities().TryGet<TrafficNodeLinkedComponent>(car))
                commands.Add(car, TrafficLeavingPlaceComponent{link->LinkedPlace, static_cast<float>(Time().Elapsed)});
            TrafficPlaces::GiveBack(Entities(), commands, car);
        });
    }
};
SYSTEM(EnterParkingCarSystem).In<MainThreadEventGroup>().After<TrafficIdleAtParkingNodeSystem>();

// Beside a street that hardly moves, a driver may wait in vain for a gap. He then parks again, and somebody tries it later.
struct TrafficPutOffLeavingSystem : System {
    Query<const TrafficLeavingPlaceComponent, const LocalTransform, TrafficDestinationComponent,
          Touch<TrafficEnteredTriggerNodeTag>, On<TrafficTag, HasDriverTag, AliveTag>>
        cars_{Required};

    void OnUpdate() override {
        constexpr float Patience = 90;  // seconds: two greens
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, const TrafficLeavingPlaceComponent& leaving, const LocalTransform& at,
                       TrafficDestinationComponent& to, Touch<TrafficEnteredTriggerNodeTag> entered) {
            const bool isThere = StandsIn(leaving.Place, at);
            if (isThere && (Time().Elapsed - leaving.Since < Patience || !IsFree(leaving.Place))) return;
            commands.Remove<TrafficLeavingPlaceComponent>(car);
            if (!isThere) return;
            to.CurrentNode = leaving.Place;
            entered.Switch(true);
        });
    }

    bool StandsIn(Entity place, const LocalTransform& car) const {
        constexpr float Near = 1;
        const auto* node = Entities().TryGet<LocalToWorld>(place);
        return node && DistanceSquared(Flat(node->Position), Flat(car.Position)) < Near * Near;
    }
    // Another car may have booked it since.
    bool IsFree(Entity place) const {
        const auto* capacity = Entities().TryGet<TrafficNodeCapacityComponent>(place);
        return capacity && !capacity->HasCar();
    }
};
SYSTEM(TrafficPutOffLeavingSystem).In<MainThreadEventGroup>().After<EnterParkingCarSystem>();

}  // namespace city
