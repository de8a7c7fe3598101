/*
 * Brings lines up to their number of vehicles, at most one vehicle in a round. A round goes
 * through the lines that lack one and ends with the first on which TryToSpawn succeeds. That
 * narrows the line's elements to usable nodes, then to places with room, draws one of these and
 * hands the new vehicle to JoinLine. SpawnBeforeCars runs the same update in another mode, for
 * trains and lines that ignore the camera. Lines that keep failing are remembered with the time of
 * their first failure, which first widens their search and later leads to a warning.
 */
#include "city/transport/TrafficPublicSpawnerSystem.h"

#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/traffic/Braking.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/transport/trains/Tracks.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/entities/World.h"

namespace city {

// A declaration is enough, as the type only serves to order the systems at the end.
struct TrafficSpawnerSystem;

namespace {

constexpr double Patience = 60;  // seconds without room, before a vehicle takes another place, and again before a line says so

// Runs for each car of a vehicle, wagons included. Components that a car lacks are passed over.
void FitForLine(EntityManager& entities, Entity car, TrafficPublicType type, float now) {
    entities.Add<TrafficFixedRouteTag>(car);
    entities.Remove<TrafficDefaultTag>(car);
    if (auto* seats = entities.TryEdit<CarCapacityComponent>(car))
        seats->AvailableCapacity = GetRandomGen(now, car.Index).NextInt(0, seats->MaxCapacity);

    auto* driving = entities.TryEdit<TrafficSettingsComponent>(car);
    const auto* rails = entities.TrySingle<TrafficRailConfigReference>();
    if (type != TrafficPublicType::Train || !driving || !rails) return;
    // Cleared before it is set, so that the rail configuration decides, whatever the template
    // held.
    driving->AdditionalSettings &= ~TrafficAdditionalSettings::HasRailRotationLerp;
    if (rails->Config->LerpTram) driving->AdditionalSettings |= TrafficAdditionalSettings::HasRailRotationLerp;
}

// The vehicle must already have its path, so JoinLine can ask this only after the spawn.
bool IsOnRail(const EntityManager& entities, Entity vehicle) {
    const int path = entities.Get<TrafficPathComponent>(vehicle).CurrentGlobalPathIndex;
    return entities.Single<TrafficGeneralSettingsReference>().Config->RailSupport &&
           entities.Single<PathGraph>().GetPathData(path).IsRailFor(entities.Get<TrafficTypeComponent>(vehicle).TrafficGroup);
}

// Metres along the element's path. The vehicle's rear stays clear of the crossing behind it.
float PlaceAt(const PathGraph& graph, const FixedRouteNodeElement& element, const Vec3& size) {
    // Waypoint 0 is the start of the path, so the first piece ends at waypoint 1 and no lower
    // index makes sense here.
    const int waypoint = std::max(element.CustomLocalTargetWaypointIndex, 1);
    // A bus of 12 m at the start of a path is put at 6 m instead of 0, while one at 30 m stays
    // there.
    return std::max(Tracks::DistanceAlong(graph, element.PathKey, waypoint, element.Position), size.z / 2);
}

// Whether so many metres of the way behind a place lead over a crossing, of people too. Whoever appears there has not waited
// for the others.
bool LeadsOverCrossing(const EntityManager& entities, Tracks::Behind place, float length) {
    constexpr float Step = 2;  // metres
    const PathGraph& graph = entities.Single<PathGraph>();
    // The path underfoot is tested before each step back. For 9 m that makes five tests, with 9,
    // 7, 5, 3 and 1 m left.
    for (; length > 0; length -= Step) {
        const int path = place.Path;
        const PathData& data = graph.GetPathData(path);
        if (data.HasOption(PathOptions::EnterOfCrossroad) || data.IntersectedCount > 0) return true;
        if (!Tracks::GoBack(entities, place, Step)) return false;
        const Entity start = entities.Single<RuntimePathDataRef>().TryToGetSourceNode(path);
        const auto* lane = entities.TryGet<const TrafficNodeSettingsComponent>(start);
        // A crosswalk lies at the start of a path, so it counts only when the step has left that
        // path backwards.
        if (place.Path != path && lane && lane->HasCrosswalk) return true;
    }
    return false;
}

}  // namespace

// The vehicle must stand on a path of the line already, and nextElement is the one it heads for,
// not the one where it stands. The link and the count belong together: the cleaner system lowers
// the count for whoever loses the link. For a train, only the head gets the link and counts, while
// every car is fitted for the line.
void JoinLine(EntityManager& entities, Entity vehicle, Entity line, int nextElement, float now) {
    const auto length = static_cast<int>(entities.Get<FixedRouteNodeElement>(line).size());
    entities.Add(vehicle, TrafficFixedRouteComponent{line, nextElement, /*LoopPath=*/true, length});
    entities.Add(vehicle, TrafficFixedRouteLinkComponent{.RouteEntity = line});
    ++entities.Edit<TrafficPublicRouteCapacityComponent>(line).CurrentVehicleCount;
    if (IsOnRail(entities, vehicle)) entities.Add<TrafficRailMovementTag>(vehicle);
    const TrafficPublicType type = entities.Get<TrafficPublicRouteSettings>(line).TrafficPublicType;
    for (const Entity car : Tracks::CarsOf(entities, vehicle)) FitForLine(entities, car, type, now);
}

void TrafficPublicSpawnerSystem::OnUpdate() {
    if (isBeforeCars_) {
        const auto spawn = [&](Entity line) { return ComesBeforeCars(line) && TryToSpawn(line); };
        // none_of stops at the first success, so one call places one vehicle at most. The flag
        // stays true if nobody came, and it must stay true during the attempts, because FindRange
        // reads it.
        isBeforeCars_ = std::ranges::none_of(LinesThatWantOne(), spawn);
        return;
    }
    // A requested element does not wait for the timer.
    if (Time().Elapsed < spawnTime_ && !nextSpawnIndex_) return;
    const std::vector<Entity> wanting = LinesThatWantOne();
    // Leaving here does not touch the timer, so the next update tries again at once.
    if (wanting.empty() || !SeesAllCars()) return;
    // Set before the attempts, so a round without success waits as well. With a frequency of 5 s,
    // a round at 100 s is followed by one at 105 s.
    spawnTime_ = Time().Elapsed + static_cast<double>((config_ ? *config_ : TrafficPublicSpawnerSettings()).SpawnFrequency);
    for (const Entity line : wanting) {
        if (TryToSpawn(line)) {
            // The next failure starts a new wait.
            withoutRoomSince_.erase(line);
            return;
        }
        // A line without a usable vehicle does not lack room, and FindPrefab has reported it
        // already.
        const bool hasVehicle = static_cast<bool>(FindPrefab(Entities().Get<TrafficPublicRouteSettings>(line).VehicleModel));
        if (hasVehicle && !toldLines_.contains(line)) NoteThatNoneCame(line);
    }
}

// True if a vehicle appeared, so a caller can repeat it until it returns false. The system is left
// disabled.
bool TrafficPublicSpawnerSystem::SpawnBeforeCars() {
    Enabled = isBeforeCars_ = true;
    GetWorld().Update<TrafficPublicSpawnerSystem>();
    Enabled = false;
    // The update has cleared the flag if somebody came. The exchange resets it in the other case
    // too, so that later updates are regular rounds.
    return !std::exchange(isBeforeCars_, false);
}

// Once its streets are full, a short line that is seen as a whole would have room for nobody.
bool TrafficPublicSpawnerSystem::ComesBeforeCars(Entity line) {
    return Entities().Get<TrafficPublicRouteSettings>(line).IgnoreCamera || IsTrain(line);
}

bool TrafficPublicSpawnerSystem::IsTrain(Entity line) {
    const Entity prefab = FindPrefab(Entities().Get<TrafficPublicRouteSettings>(line).VehicleModel);
    // The test for null comes first, as there are no cars to ask for without a template. A train
    // is whatever has more than one car.
    return prefab && Tracks::CarsOf(Entities(), prefab).size() > 1;
}

// At the start of a path there is hardly ever room for a whole train. All starts of a line may also be seen, such as the only
// one of a street that runs round a town.
bool TrafficPublicSpawnerSystem::MayBeginAnywhere(Entity line) {
    const auto since = withoutRoomSince_.find(line);
    // A train may do so at once. Another vehicle whose line first failed at 100 s may from 160 s
    // on.
    return IsTrain(line) || (since != withoutRoomSince_.end() && Time().Elapsed - since->second >= Patience);
}

std::vector<Entity> TrafficPublicSpawnerSystem::LinesThatWantOne() {
    std::vector<Entity> lines;
    lines_.Each([&](Entity line, const TrafficPublicRouteSettings& settings, const TrafficPublicRouteCapacityComponent& count) {
        // A line with model -1 is left out here, and so does not reach FindPrefab and its error.
        if (count.CurrentVehicleCount < settings.MaxVehicleCount && settings.VehicleModel != -1) lines.push_back(line);
    });
    return lines;
}

// A car that has appeared in this frame is not filed yet, and might be given the same place.
bool TrafficPublicSpawnerSystem::SeesAllCars() {
    bool seesAll = true;
    cars_.Each([&](const TrafficWayAheadComponent& way, const TrafficPathComponent& path) {
        // A car that is on a path, but whose way ahead names none yet, is such a new one. A single
        // one puts off the round.
        seesAll &= way.Path >= 0 || path.CurrentGlobalPathIndex < 0;
    });
    return seesAll;
}

bool TrafficPublicSpawnerSystem::TryToSpawn(Entity line) {
    EntityManager& entities = Entities();
    const int model = entities.Get<TrafficPublicRouteSettings>(line).VehicleModel;
    const std::vector<int> nodes = GetAvailableNodes(line);
    // With no free node the template is not looked up at all.
    const Entity prefab = nodes.empty() ? Entity() : FindPrefab(model);
    if (!prefab) return false;
    const std::vector<PlaceOnLine> places = FindPlaces(prefab, line, nodes);
    if (places.empty()) return false;

    const auto route = entities.Get<FixedRouteNodeElement>(line);
    const auto length = static_cast<int>(route.size());
    const auto now = static_cast<float>(Time().Elapsed);
    const auto [index, distance] = places[GetRandomGen(now, line.Index).NextInt(0, static_cast<int>(places.size()) - 1)];
    const TrafficSpawnParams params = TrafficSpawnUtils::OnPath(*graph_, *pathNodes_, route[index].PathKey, distance);
    // The line is a ring: on one of 8 elements, a vehicle placed at 7 heads for 0.
    JoinLine(entities, TrafficSpawnUtils::Spawn(entities, model, params), line, (index + 1) % length, now);
    return true;
}

// At the start of each path, or anywhere along it.
std::vector<TrafficPublicSpawnerSystem::PlaceOnLine> TrafficPublicSpawnerSystem::FindPlaces(Entity prefab, Entity line,
                                                                                            std::vector<int> nodes) {
    constexpr float Step = 5;  // metres
    const auto route = Entities().Get<FixedRouteNodeElement>(line);
    const Vec3 size = Entities().Get<BoundsComponent>(prefab).Size;
    const auto length = static_cast<int>(route.size());
    const auto canBegin = [&](int i) {
        // The range is tested because a requested index goes through here as well. Neither this
        // element nor the next may be a lane change, so that a vehicle does not begin in the
        // middle of one. The node at the end of the path must be there too.
        return i >= 0 && i < length && graph_->Exist(route[i].PathKey) && !route[i].IsChangeLaneNode &&
               !route[(i + 1) % length].IsChangeLaneNode && pathNodes_->TryToGetConnectedNode(route[i].PathKey);
    };
    if (nextSpawnIndex_) {
        // The request is used up even if it cannot be met. It skips the tests for view, interval
        // and room below.
        const int index = *std::exchange(nextSpawnIndex_, std::nullopt);
        if (!canBegin(index)) return {};
        return {{index, PlaceAt(*graph_, route[index], size)}};
    }

    std::erase_if(nodes, [&](int i) { return !canBegin(i); });
    const SpawnRange range = FindRange(line);
    const bool isAnywhere = MayBeginAnywhere(line);
    // For starts of paths, the availability flag has already kept the interval. Places along a
    // path have no such flag and are measured one by one.
    const std::vector<Vec3> others = isAnywhere ? VehiclesOf(line) : std::vector<Vec3>();
    const float intervalSQ = Entities().Get<TrafficPublicRouteSettings>(line).PreferredIntervalDistanceSQ;
    const auto isFree = [&](const Vec3& place) {
        return range.Contains(place) &&
               std::ranges::none_of(others, [&](const Vec3& other) { return DistanceSquared(place, other) < intervalSQ; });
    };
    std::vector<PlaceOnLine> places;
    for (const int i : nodes) {
        const int path = route[i].PathKey;
        const float first = PlaceAt(*graph_, route[i], size);
        // On a path of 60 m, a bus of 12 m is tried at 6, 11 and so on up to 51 m, which keeps its
        // front on the path. If the path is shorter than the vehicle, only the first place is
        // tried.
        const float last = isAnywhere ? std::max(graph_->GetPathData(path).PathLength - size.z / 2, first) : first;
        for (float distance = first; distance <= last; distance += Step) {
            // The tests go from a mere distance to the search behind the head, and each runs only
            // if those before it passed.
            if (isFree(graph_->GetPositionOnRoad(path, distance).Position) &&
                TrafficSpawnUtils::HasRoom(GetWorld(), size, path, distance) &&
                HasRoomForWagons(prefab, line, {i, distance}, range))
                places.push_back({i, distance});
        }
    }
    return places;
}

// A lane may begin out of view and lead through it, so each place counts by itself. A line that may use those in view does so
// before anybody looks, and later only if it has no others.
SpawnRange TrafficPublicSpawnerSystem::FindRange(Entity line) {
    if (!culling_) return {};
    SpawnRange range = TrafficSpawnUtils::FindRange(Entities(), *culling_, /*isInSight=*/false).value_or(SpawnRange());
    const auto leadsOutOfView = [&](const FixedRouteNodeElement& element) {
        // One waypoint within the range is enough for a path to count as leading out of view.
        return graph_->Exist(element.PathKey) &&
               std::ranges::any_of(graph_->GetRouteNodes(element.PathKey),
                                   [&](const RouteNodeData& node) { return range.Contains(node.Position); });
    };
    // This has to be settled before the minimum changes, since leadsOutOfView reads the same
    // range.
    const bool mayBeSeen = isBeforeCars_ || (Entities().Get<TrafficPublicRouteSettings>(line).IgnoreCamera &&
                                             std::ranges::none_of(Entities().Get<FixedRouteNodeElement>(line), leadsOutOfView));
    // No squared distance is below 0, so this minimum keeps nobody away for being too near.
    if (mayBeSeen) range.MinSQ = -1;
    return range;
}

// Says so after a while. Where a part of the line is too far away to live, they may come later.
void TrafficPublicSpawnerSystem::NoteThatNoneCame(Entity line) {
    const auto isFarAway = [&](const FixedRouteNodeElement& element) {
        const auto* cull = Entities().TryGet<CullStateComponent>(element.TrafficNodeEntity);
        // A node that has no state, such as one that is not loaded, counts as far away too.
        return !cull || cull->State == CullState::Culled;
    };
    const auto route = Entities().Get<FixedRouteNodeElement>(line);
    if (route.empty() || std::ranges::any_of(route, isFarAway)) {
        // The wait starts over, so only time in which the whole line is alive counts towards it.
        withoutRoomSince_.erase(line);
        return;
    }
    // emplace leaves an earlier entry alone, so this is the time of the first failure.
    // MayBeginAnywhere reads the same entry: a line that first failed at 100 s is searched all
    // along from 160 s and reported from 220 s.
    const double since = withoutRoomSince_.emplace(line, Time().Elapsed).first->second;
    if (Time().Elapsed - since < 2 * Patience) return;
    // OnUpdate skips the lines in this set, so each is reported once. Its entry in
    // withoutRoomSince_ stays, and with it the wider search.
    toldLines_.insert(line);
    const auto& settings = Entities().Get<TrafficPublicRouteSettings>(line);
    Log::Warning(
        "Only {} of {} vehicles have found room on the line at {:.0f}, {:.0f}. Each needs a free piece of it between two "
        "crossings, {:.0f} m from the others and out of view unless \"Ignore camera\" is on.",
        Entities().Get<TrafficPublicRouteCapacityComponent>(line).CurrentVehicleCount, settings.MaxVehicleCount,
        route[0].Position.x, route[0].Position.z, std::sqrt(settings.PreferredIntervalDistanceSQ));
}

// The ground that a car still needs. One that comes from behind would hit the last wagon.
Vec3 TrafficPublicSpawnerSystem::WayToStop(const CarHashEntityComponent& car) const {
    const auto* driving = Entities().TryGet<TrafficSettingsComponent>(car.Entity);
    const float speed = Length(car.Velocity);
    // A standing car needs no more ground, and dividing by its speed would give no direction.
    if (!driving || speed == 0) return Vec3(0);
    return car.Velocity / speed * Braking(driving->BrakePower, Time().Delta).Horizon(speed);
}

// They will stand behind the head, on the way that it has come.
bool TrafficPublicSpawnerSystem::HasRoomForWagons(Entity prefab, Entity line, const PlaceOnLine& head,
                                                  const SpawnRange& range) const {
    constexpr float LongestStop = 100;  // metres
    const EntityManager& entities = Entities();
    const std::vector<Entity> cars = Tracks::CarsOf(entities, prefab);
    // The head's own place was tested by the caller, so a vehicle of one car is done.
    if (cars.size() < 2) return true;
    const CarGrid& others = *entities.Single<CarHashMap>().Cars;
    const auto length = static_cast<int>(entities.Get<FixedRouteNodeElement>(line).size());
    const auto sizeOf = [&](Entity car) { return entities.Get<BoundsComponent>(car).Size; };
    // The same route that JoinLine will give the vehicle, so the search goes back along this line.
    Tracks::Behind place{entities.Get<FixedRouteNodeElement>(line)[head.Element].PathKey,
                         head.Distance,
                         {line, (head.Element + 1) % length, /*LoopPath=*/true, length}};
    for (size_t i = 1; i < cars.size(); ++i) {
        const Vec3 size = sizeOf(cars[i]);
        // From centre to centre: cars of 20 m and 16 m with an offset of 1 m stand 19 m apart.
        const float toNext = (sizeOf(cars[i - 1]).z + size.z) / 2 + entities.Get<TrainDataComponent>(prefab).WagonOffset;
        // GoBack moves the place, but the search for crossings must begin at the car in front. It
        // goes on to the rear of this wagon: 19 m and half of 16 m make 27 m.
        const Tracks::Behind before = place;
        if (!Tracks::GoBack(entities, place, toNext)) return true;  // it ends there
        const PositionOnRoad at = graph_->GetPositionOnRoad(place.Path, place.Distance);
        if (!range.Contains(at.Position) || LeadsOverCrossing(entities, before, toNext + size.z / 2) ||
            TrafficSpawnUtils::IsCovered(entities, {at.Position, LookRotation(at.Direction)}, size))
            return false;
        const ObstacleLayout ground(at.Position, LookRotation(at.Direction), size * 0.5f);
        // Half of this wagon, half of the longest car and the longest way to stop. Cars farther
        // off are not looked at.
        const float reach = (size.z + LongestCar) / 2 + LongestStop;
        const bool isTaken = others.Near(at.Position, reach, [&](const CarHashEntityComponent& other) {
            const Vec3 toStop = WayToStop(other);
            // The other car's box is stretched over the ground it needs to stop. One of 4 m with
            // 10 m to go gets a half length of 7 m around a point 5 m ahead, and so reaches from
            // its own rear, 2 m behind its centre, to 12 m in front.
            const Vec3 half = other.BoundsSize * 0.5f + Forward * (Length(toStop) / 2);
            return ground.Intersects({other.Position + toStop * 0.5f, other.Rotation, half});
        });
        if (isTaken) return false;
    }
    return true;
}

// Null when the model cannot run on a line.
Entity TrafficPublicSpawnerSystem::FindPrefab(int model) {
    const Entity prefab = TrafficSpawnUtils::FindPrefab(Entities(), model);
    if (Entities().Has<TrafficPublicTag>(prefab)) return prefab;
    // The insertion succeeds once for each model, so its error is logged once and later calls just
    // return null.
    if (!unfitModels_.insert(model).second) return {};
    const bool isKnown = models_ && model < std::ssize(models_->Names);
    const std::string name = isKnown ? models_->Names[model] : fmt::format("number {}", model);
    // Either the template exists but lacks the tag of public vehicles, or there is no template for
    // the model.
    if (prefab) {
        Log::Error(
            "TrafficPublicInitSystem. Trying to init Car model '{0}' traffic public. But it doesn't seem to have a traffic public "
            "authoring component. Choose another vehicle than {1} for the line, or give its template a TrafficPublicEntityAuthoring",
            model, name);
    } else {
        Log::Error(
            "A line wants the vehicle {}, which no preset of the type in force has. List its template in City/Transport, in "
            "Vehicles.asset and, for the hybrid world, in HybridVehicles.asset",
            name);
    }
    return {};
}

std::vector<Vec3> TrafficPublicSpawnerSystem::VehiclesOf(Entity line) {
    std::vector<Vec3> places;
    vehicles_.Each([&](const TrafficFixedRouteLinkComponent& link, const LocalTransform& at) {
        // JoinLine links the head alone, so a train counts with the place of its head.
        if (link.RouteEntity == line) places.push_back(at.Position);
    });
    return places;
}

// What may appear far along a lane does so whoever sees or holds the start of that.
std::vector<int> TrafficPublicSpawnerSystem::GetAvailableNodes(Entity line) {
    std::vector<int> nodes;
    const auto route = Entities().Get<FixedRouteNodeElement>(line);
    const bool isAnywhere = MayBeginAnywhere(line);
    for (int i = 0; i < std::ssize(route); ++i) {
        if (isAnywhere) {
            const auto* lane = Entities().TryGet<const TrafficNodeSettingsComponent>(route[i].TrafficNodeEntity);
            // The availability flag is not asked here, as it judges only the element's own place.
            // FindPlaces measures view and interval for each place instead. A lane on which nobody
            // may appear stays excluded.
            if (lane && lane->ChanceToSpawn > 0) nodes.push_back(i);
            continue;
        }
        if (!route[i].IsAvailable) continue;
        const auto* cull = Entities().TryGet<CullStateComponent>(route[i].TrafficNodeEntity);
        const auto* watched = Entities().TryGet<TrafficNodeAvailableComponent>(route[i].TrafficNodeEntity);
        // A node without TrafficNodeAvailableComponent has nothing that holds it, so its cull
        // state decides alone.
        if (cull && cull->State != CullState::Culled && (!watched || watched->IsAvailable)) nodes.push_back(i);
    }
    return nodes;
}

SYSTEM(TrafficPublicSpawnerSystem).In<SpawnerGroup>().After<TrafficSpawnerSystem>();

}  // namespace city
