#include "city/core/Groups.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "city/pedestrians/PedestrianInitUtils.h"
#include "city/sound/Components.h"
#include "city/transport/Components.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"

namespace city {

struct ProcessTrafficEntryNodeSystem;
struct TrafficPublicIdleSystem;

namespace {

struct WayOut {
    Vec3 Door;
    std::optional<Vec3> Clear;  // of a train: out of its reach
    Entity Station;             // null: the stop has none
};

}  // namespace

// Lets passengers out, one after the other. Each frees a seat, and walks off where the city wants people and the stop has a
// station.
struct TrafficPublicExitPedestrianSystem : System {
    Query<TrafficPublicExitSettingsComponent, CarCapacityComponent, Touch<TrafficPublicProccessExitTag>,
          Touch<TrafficPublicExitCompleteTag>, On<TrafficPublicProccessExitTag, AliveTag>>
        cars_{Required};
    MaybeSingleton<CarHashMap> carGrid_;
    MaybeSetting<NavAgentConfigReference> walking_;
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
        if (!PedestrianInitUtils::HasRoomForPassengers(Entities())) return;
        const std::optional<WayOut> way = FindWayOut(car, GetRandomGen(now, car.Index, stillToGo));
        if (!way) return;
        const Entity person = ParkingSpawnHelper::Spawn(commands, Entities(),
                                                        {.Seed = GetSeed(now, car.Index, stillToGo),
                                                         .SpawnPointEntity = way->Station,
                                                         .CustomSpawnPosition = way->Door,
                                                         .Past = way->Clear});
        if (person && sounds_ && soundIds_) sounds_->PlayOneShot(soundIds_->ExitTramSoundId, way->Door);
    }

    // Round a bend, the train may bar the way from a wagon's doors. Its passengers then walk forward through the train to a
    // free one: outside, they would still be on their way round the train when it leaves.
    std::optional<WayOut> FindWayOut(Entity car, RandomGenerator random) const {
        std::optional<WayOut> own;
        while (Entities().Exists(car)) {
            const std::optional<WayOut> way = DrawDoor(car, random);
            if (way && !IsBarred(*way)) return way;
            if (!own) own = way;
            const auto* train = Entities().TryGet<TrainComponent>(car);
            car = train ? train->NextEntity : Entity();
        }
        return own;
    }

    std::optional<WayOut> DrawDoor(Entity car, RandomGenerator& random) const {
        const auto doors = Entities().TryGet<VehicleEntryElement>(car);
        if (doors.empty()) return std::nullopt;
        const VehicleEntryElement& door = doors[random.NextInt(0, static_cast<int>(doors.size()))];
        const auto* place = Entities().TryGet<LocalToWorld>(door.EntryPointEntity);
        if (!place) return std::nullopt;
        WayOut way{.Door = place->Position, .Station = FindStation(car, door, place->Position)};
        constexpr float Swing = 1.5f;  // metres by which the end of a wagon that leaves a bend may reach farther out
        const Vec3 out = Entities().Get<LocalToWorld>(car).Right() * (door.RightSide ? Swing : -Swing);
        if (Entities().Has<TrainComponent>(car)) way.Clear = way.Door + out;
        return way;
    }

    // The nearest one of the stop on the door's side of the vehicle, or else on the other one.
    Entity FindStation(Entity car, const VehicleEntryElement& door, const Vec3& position) const {
        const auto* wagon = Entities().TryGet<TrafficWagonComponent>(car);
        const Entity head = wagon ? wagon->OwnerEntity : car;
        const auto* stop = Entities().TryGet<TrafficNodeLinkedComponent>(head);
        Entity nearest;
        std::pair least(true, INFINITY);
        for (const auto& station : Entities().TryGet<ConnectedPedestrianNodeElement>(stop ? stop->LinkedPlace : Entity())) {
            const auto* place = Entities().TryGet<LocalToWorld>(station.PedestrianNodeEntity);
            if (!place) continue;
            const bool isRight = Entities().Get<LocalToWorld>(head).ToLocal(place->Position).x > 0;
            const std::pair rank(isRight != door.RightSide, DistanceSquared(place->Position, position));
            if (rank >= least) continue;
            least = rank;
            nearest = station.PedestrianNodeEntity;
        }
        return nearest;
    }

    bool IsBarred(const WayOut& way) const {
        constexpr float Radius = 1;  // metres
        const auto* station = Entities().TryGet<LocalToWorld>(way.Station);
        return way.Clear && station && carGrid_ && walking_ &&
               LocalAvoidance::MeetsCar(*carGrid_->Cars, *walking_, *way.Clear, {station->Position}, Radius);
    }
};
SYSTEM(TrafficPublicExitPedestrianSystem)
    .In<MainThreadEventGroup>()
    .After<ProcessTrafficEntryNodeSystem, TrafficPublicIdleSystem>();

}  // namespace city
