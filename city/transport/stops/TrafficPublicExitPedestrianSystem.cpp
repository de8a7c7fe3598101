#include "city/core/Groups.h"
#include "city/pedestrians/PedestrianInitUtils.h"
#include "city/sound/Components.h"
#include "city/transport/Components.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"

namespace city {

struct ProcessTrafficEntryNodeSystem;
struct TrafficPublicIdleSystem;

namespace {

// Of the stop that the vehicle, or the wagon's head, stands at. Null: it has none.
Entity FindNearestStation(const EntityManager& entities, Entity car, const Vec3& door) {
    const auto* wagon = entities.TryGet<TrafficWagonComponent>(car);
    const auto* link = entities.TryGet<TrafficNodeLinkedComponent>(wagon ? wagon->OwnerEntity : car);
    Entity nearest;
    float least = INFINITY;
    for (const auto& station : entities.TryGet<ConnectedPedestrianNodeElement>(link ? link->LinkedPlace : Entity())) {
        const auto* place = entities.TryGet<LocalToWorld>(station.PedestrianNodeEntity);
        if (!place || DistanceSquared(place->Position, door) >= least) continue;
        least = DistanceSquared(place->Position, door);
        nearest = station.PedestrianNodeEntity;
    }
    return nearest;
}

}  // namespace

// Lets passengers out, one after the other. Each frees a seat, and walks off where the city wants people and the stop has a
// station.
struct TrafficPublicExitPedestrianSystem : System {
    Query<TrafficPublicExitSettingsComponent, CarCapacityComponent, Touch<TrafficPublicProccessExitTag>,
          Touch<TrafficPublicExitCompleteTag>, On<TrafficPublicProccessExitTag, AliveTag>>
        cars_{Required};
    MaybeSetting<SoundConfigReference> soundIds_;
    MaybeSingleton<SoundEventQueue> sounds_;

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, TrafficPublicExitSettingsComponent& exits, CarCapacityComponent& seats,
                       Touch<TrafficPublicProccessExitTag> leaving, Touch<TrafficPublicExitCompleteTag> complete) {
            if (now < exits.LastExitTimestamp) return;
            const Vec2 delay = exits.EnterExitDelayDuration;
            const float next = now + GetRandomValue(delay.x, delay.y, now, car.Index);
            if (std::exchange(exits.LastExitTimestamp, next) == 0) return;  // its very first passenger takes that time, too

            seats.AvailableCapacity = std::min(seats.AvailableCapacity + 1, seats.MaxCapacity);
            StepOut(commands, car, --exits.CurrentPedestrianExitCount, now);
            if (exits.CurrentPedestrianExitCount > 0) return;
            leaving.Switch(false);
            complete.Switch(true);
        });
    }

    void StepOut(CommandBuffer& commands, Entity car, int stillToGo, float now) {
        const auto doors = Entities().TryGet<VehicleEntryElement>(car);
        if (doors.empty() || !PedestrianInitUtils::HasRoomForPassengers(Entities())) return;
        const int chosen = GetRandomGen(now, car.Index, stillToGo).NextInt(0, static_cast<int>(doors.size()));
        const auto* door = Entities().TryGet<LocalToWorld>(doors[chosen].EntryPointEntity);
        if (!door) return;
        const Entity person =
            ParkingSpawnHelper::Spawn(commands, Entities(),
                                      {.Seed = GetSeed(now, car.Index, stillToGo),
                                       .SpawnPointEntity = FindNearestStation(Entities(), car, door->Position),
                                       .CustomSpawnPosition = door->Position});
        if (person && sounds_ && soundIds_) sounds_->PlayOneShot(soundIds_->ExitTramSoundId, door->Position);
    }
};
SYSTEM(TrafficPublicExitPedestrianSystem)
    .In<MainThreadEventGroup>()
    .After<ProcessTrafficEntryNodeSystem, TrafficPublicIdleSystem>();

}  // namespace city
