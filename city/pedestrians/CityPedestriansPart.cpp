// The people of every city whose plan asks for some, and the places that they walk to.
#include "city/crowd/PedestrianSkins.h"
#include "city/ground/Walkways.h"
#include "city/pedestrians/ConfigAuthorings.h"
#include "city/pedestrians/PedestrianGlobalInitializer.h"
#include "city/pedestrians/PedestrianRagdolls.h"
#include "city/road/RoadPicture.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/run/CityBuilder.h"
#include "city/run/CityNavMesh.h"

namespace city {

namespace {

PedestrianSpawnerConfig& SpawnerFor(int count) {
    auto& people = Assets::Create<PedestrianSpawnerConfig>("People");
    people.minPedestrianCount = count;
    people.maxPedestrianPerNode = 5;  // more would walk through each other
    people.poolSize = 4;
    people.ragdollPoolSize = 1;
    // They come out of their houses one by one, and not in waves.
    people.minMaxSpawnDelay = {0.5f, 1};
    return people;
}

void AddSettings(CityBuilder& city, int count) {
    auto& holder = city.Add<PedestrianSpawnerConfigHolder>(city.Stage().Create("People", &city.Root()));
    if (!holder.pedestrianSpawnerConfig) holder.pedestrianSpawnerConfig = SpawnerFor(count);
    if (!holder.pedestrianSettingsConfig)
        holder.pedestrianSettingsConfig = Assets::Load<PedestrianSettingsConfig>("City/PedestrianSettings");
    if (!holder.pedestrianPrefabEntityData)
        holder.pedestrianPrefabEntityData = Assets::Load<PedestrianPrefabEntityData>("City/Pedestrians");
    if (!holder.pedestrianSkins) holder.pedestrianSkins = city.Find<PedestrianSkins>();
    if (!holder.pedestrianSkins) holder.pedestrianSkins = AddPedestrianSkins(city.Stage().Create("Skins", &city.Root()));

    // Small tiles, since every car that stops or starts has one built again.
    if (const auto& people = holder.pedestrianSettingsConfig;
        people && people->NavMeshNavigationEnabled() && city.Settings().navigationSupport)
        CityNavMesh::AddTo(city, {.TileSize = 16});

    city.AddConfig<PedestrianStateAuthoring>();
    city.AddConfig<NpcCommonConfigAuthoring>();
    city.AddConfig<NavAgentConfigAuthoring>();
    // Queues leave gaps to pass through, and a box around a whole queue would reach into the houses.
    city.AddConfig<PedestrianObstacleLocalAvoidanceSettingsAuthoring>(
        [](auto& avoidance) { avoidance.ObstacleAvoidanceMethod = ObstacleAvoidanceMethod::Simple; });
    city.AddConfig<PedestrianAntistuckConfigAuthoring>();
    city.AddConfig<PedestrianBenchConfigAuthoring>([](auto& benches) {
        benches.SittingMovementSpeed = 4;
        benches.SittingRotationSpeed = 5;
        benches.SitPointDistanceSQ = 0.03f * 0.03f;
    });
    city.AddConfig<PedestrianCommonSoundConfigAuthoring>([&](auto& sounds) {
        sounds.soundLevelConfigHolder = city.Find<SoundLevelConfigHolder>();
        sounds.soundDeath = Assets::Load<SoundData>("City/Sounds/Death");
        sounds.enterTramSound = Assets::Load<SoundData>("City/Sounds/BusStepOn");
        sounds.exitTramSound = Assets::Load<SoundData>("City/Sounds/BusStepOff");
    });
    city.AddConfig<PedestrianScaryTriggerConfigAuthoring>([](auto& fear) {
        fear.DeathTriggerSqDistance = 20 * 20;  // so that people ahead of a car on the pavement run, too
        fear.DeathTriggerDuration = 3;
        fear.LongestStartle = 1.8f;
        fear.ChanceToScream = 0.4f;
        fear.screamSoundData = Assets::Load<SoundData>("City/Sounds/Scream");
    });
    city.AddConfig<PedestrianTriggerConfigAuthoring>([](auto& fear) {
        fear.TriggerDataConfigs.resize(2);
        fear.TriggerDataConfigs[static_cast<size_t>(TriggerAreaType::FearPointTrigger)].ImpactTriggerDuration = 5;
    });
    SceneObject& ragdolls = city.Stage().Create("Ragdolls", &city.Root());
    city.Add<PedestrianRagdollFactory>(ragdolls);
    city.Add<PedestrianRagdollSpawner>(ragdolls);
    city.AddInitializer<PedestrianGlobalInitializer>();
}

void JoinPlace(CityBuilder& city, PedestrianNode& node) {
    city.JoinToWalkway(node);
    // With the usual reach, who comes from the place would turn while still at the wall, and cut the next house's corner. Who
    // goes there turns as early, and the way may pass that corner at this distance.
    constexpr float Reach = 0.3f;  // metres
    node.IterateConnectedNodes([](PedestrianNode& junction) { junction.customAchieveDistance = Reach; });
}

// A place beside the walkway, where people go right up to their aim. `weight` is against 1 for walking on.
PedestrianNode& AddPlace(CityBuilder& city, SceneObject& parent, PedestrianNodeType type, const Vec3& position,
                         const Quat& rotation, float weight) {
    SceneObject& object = city.Stage().Create(parent.Name(), &parent);
    object.SetPositionAndRotation(position, rotation);
    PedestrianNode& node = object.Add<PedestrianNode>();
    node.ChangeNodeType(type);
    node.priorityWeight = weight;
    node.customAchieveDistance = 0.3f;
    node.hasMovementRandomOffset = false;
    JoinPlace(city, node);
    return node;
}

// People aim anywhere along a line of this length, across the node's forward axis.
void SpreadAlong(PedestrianNode& node, float length, float depth) {
    node.hasMovementRandomOffset = true;
    node.pedestrianNodeShapeType = NodeShapeType::Rectangle;
    node.maxPathWidth = length;
    node.height = depth;
}

// Gives how many. In a large city only some of the houses are lived in: nobody can tell, and it loads much faster.
int AddDoors(CityBuilder& city, const CityLayout& layout) {
    constexpr size_t MostDoors = 6000;
    constexpr float Doorstep = 0.2f, Weight = 0.03f;
    std::vector<Door> doors;
    for (const BlockLayout& block : layout.Blocks)
        for (const House& house : block.Houses) doors.push_back(house.Door);

    SceneObject& parent = city.Stage().Create("Door", &city.SubScene());
    const size_t count = std::min(doors.size(), MostDoors);
    for (size_t i = 0; i < count; ++i) {
        const Door& door = doors[i * doors.size() / count];
        const Vec3 position = door.Position + door.Outward * Doorstep;
        // Between two rows of parking places, the walkway may run behind a house that looks at the road.
        if (!city.CanReachWalkway(position)) continue;
        AddPlace(city, parent, PedestrianNodeType::House, position, LookRotation(door.Outward), Weight).canSpawnInView = true;
    }
    return static_cast<int>(count);
}

// Who lingers looks at the wall: a shop window, mostly.
void AddPlacesToLinger(CityBuilder& city, int count) {
    constexpr float Weight = 0.15f;
    SceneObject& parent = city.Stage().Create("Place to linger", &city.SubScene());
    for (int i = 0; i < count; ++i) {
        const std::optional<Spot> spot = city.TakeSpot({.Where = SpotKind::AtWall, .Size = {2, 0.9f}});
        if (!spot) return;
        if (!city.CanReachWalkway(spot->Position)) continue;
        SpreadAlong(AddPlace(city, parent, PedestrianNodeType::Idle, spot->Position, spot->Rotation, Weight), 1.6f, 0);
    }
}

void AddBenches(CityBuilder& city, SpotKind where, int count) {
    constexpr float ToFeet = 0.3f;  // from the middle of the spot to the bench's origin
    const SceneObject* bench = Assets::LoadTemplate("Props/Bench");
    for (int i = 0; bench && i < count; ++i) {
        const std::optional<Spot> spot = city.TakeSpot({.Where = where, .Size = {1.7f, 0.9f}});
        if (!spot) return;
        if (!city.CanReachWalkway(spot->Position)) continue;
        SceneObject& object = city.Stage().Copy(*bench, &city.SubScene());
        object.SetPositionAndRotation(spot->Position + spot->Rotation * Forward * ToFeet, spot->Rotation);
        if (auto* node = object.GetInChildren<PedestrianNode>()) JoinPlace(city, *node);  // a broken template may lack it
    }
}

// On the lawns, each for one group that stays. Nobody walks there, but who has been frightened away finds a walkway.
void AddTalkAreas(CityBuilder& city, int count) {
    constexpr float Reach = 0.8f, FromCenter = 1;  // of the centres, and of the people around one
    SceneObject& parent = city.Stage().Create("Talk area", &city.SubScene());
    for (int i = 0; i < count; ++i) {
        const std::optional<Spot> spot = city.TakeSpot({.Where = SpotKind::InPark, .Size = Vec2(2 * (Reach + FromCenter))});
        if (!spot) return;
        if (!city.CanReachWalkway(spot->Position)) continue;
        PedestrianNode& area = AddPlace(city, parent, PedestrianNodeType::TalkArea, spot->Position, spot->Rotation, 0);
        area.CurrentPedestrianNodeAreaSettings = {.areaSize = Reach, .minSpawnCount = 1, .maxSpawnCount = 1};
        area.IterateConnectedNodes([&](PedestrianNode& junction) {
            if (junction.TryToRemoveNode(&area)) area.AddConnectionData(&junction)->Oneway = true;
        });
    }
}

// A railway has no kerb: people wait between its trains and its footpath, to the right.
std::optional<Spot> FindSpotAtTrack(const TrafficNode& stop, bool isExternal, const Vec3& lane) {
    constexpr float Aside = 2.9f;  // metres from the middle of the track
    const Path* path = stop.GetAnyPath(isExternal);
    if (!path || !IsTrack(*path)) return std::nullopt;
    const Vec3 right = stop.Owner().Right() * (isExternal ? 1.0f : -1.0f);
    return Spot{lane + right * Aside, LookRotation(-right), {5, 1.5f}};
}

// At each stop that has none. People wait more than a metre from the kerb, where no car brakes for them.
void AddStations(CityBuilder& city) {
    constexpr float Weight = 0.6f, Within = 25, BehindSpot = 0.55f;
    constexpr int Places = 8;
    std::vector<TrafficNode*> stops = city.SubScene().GetAllInChildren<TrafficNode>();
    std::erase_if(stops, [](const TrafficNode* node) { return !IsStop(node); });
    for (const PedestrianNode* node : city.SubScene().GetAllInChildren<PedestrianNode>()) {
        if (node->pedestrianNodeType == PedestrianNodeType::TrafficPublicStopStation)
            std::erase(stops, node->connectedTrafficNode.Get());
    }

    SceneObject& parent = city.Stage().Create("Station", &city.SubScene());
    for (TrafficNode* stop : stops) {
        const bool external = stop->isOneWay && stop->isEndOfOneWay;
        const Vec3 lane = TrafficNodeExtension::GetLanePosition(*stop, stop->GetLaneCount(external) - 1, external);
        std::optional<Spot> spot = FindSpotAtTrack(*stop, external, lane);
        if (!spot) spot = city.TakeSpot({.Size = {5, 1.5f}, .Near = lane, .Within = Within});
        if (!spot) continue;
        PedestrianNode& station = AddPlace(city, parent, PedestrianNodeType::TrafficPublicStopStation,
                                           spot->Position - spot->Rotation * Forward * BehindSpot, spot->Rotation, Weight);
        SpreadAlong(station, spot->Size.x, 0.5f);
        station.connectedTrafficNode = stop;
        station.capacity = Places;
    }
}

}  // namespace

CITY_PART(Pedestrians, 50) {
    constexpr int DoorsForEachPlace = 5, DoorsForEachBench = 12, BenchesInPark = 6, GroupsInPark = 3, PeopleForEachGroup = 20;
    if (!city.Settings().hasPedestrian || (plan.People == 0 && !city.Find<PedestrianSpawnerConfigHolder>())) return;
    AddSettings(city, plan.People);
    if (!city.Layout() || FindWalkways(city.Root().GetScene()->Roots()).empty()) return;
    SceneObject* const designed[] = {&city.SubScene()};
    for (PedestrianNode* node : FindLoosePlaces(designed)) JoinPlace(city, *node);
    const int doors = AddDoors(city, *city.Layout());
    AddPlacesToLinger(city, doors / DoorsForEachPlace);
    AddStations(city);
    const auto parks = static_cast<int>(std::ranges::count(city.Layout()->Blocks, BlockKind::Park, &BlockLayout::Kind));
    if (city.Settings().benchSystemSupport) {
        AddBenches(city, SpotKind::InPark, parks * BenchesInPark);
        AddBenches(city, SpotKind::AtWall, doors / DoorsForEachBench);
    }
    // They come on top of the people whom the plan wants.
    const int mostGroups = plan.People > 0 ? plan.People / PeopleForEachGroup : parks * GroupsInPark;
    if (city.Settings().talkingSupport) AddTalkAreas(city, std::min(parks * GroupsInPark, mostGroups));
}

}  // namespace city
