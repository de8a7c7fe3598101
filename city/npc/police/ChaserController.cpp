/*
 * Sends police cars after the player and keeps count of them. Shots start a chase, whose routine
 * looks in each frame whether another car is due, picks a place out of sight, takes a car from the
 * pool, seats its crew and listens to its events. These events take cars out of cars_ again and
 * correct sentCars_, from which the routine sees when all are used up. Then it ends and a time of
 * peace begins. The target provider finds the player and measures his speed for the cars.
 */
#include "city/npc/ChaserController.h"

#include "city/core/Components.h"
#include "city/core/CullComponents.h"
#include "city/core/GeneralSettings.h"
#include "city/core/Trackers.h"
#include "city/graph/Components.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/navigation/Navigation.h"
#include "engine/physics/Queries.h"
#include "engine/physics/Solid.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(PoliceNpcInCarFactory) {
    field.Base<KeyedFactory>();
    field.Inject<&PoliceNpcInCarFactory::Construct>();
    field("autoPopulate", &PoliceNpcInCarFactory::autoPopulate);
    field("prefabData", &PoliceNpcInCarFactory::prefabData);
}
COMPONENT(ChaserController) {
    using T = ChaserController;
    field.Inject<&ChaserController::Construct>();
    field("spawnOffset", &T::spawnOffset).Unit("m");
    field("carNavMeshSurface", &T::carNavMeshSurface).Help("The cars' navigation mesh. It is switched on with the chase");
    field("chasingCarPrefabIndex", &T::chasingCarPrefabIndex).Range(0, 100);
    field("defaultNpcID", &T::defaultNpcID).Help("Who sits in the cars");
    field("maxCars", &T::maxCars).Range(1, 20).Help("At a time");
    field("carsInAll", &T::carsInAll)
        .Range(0, 1000)
        .Help("Who has burnt or shaken off so many has got away. 0: others come for ever");
    field("initialNpcInCarCount", &T::initialNpcInCarCount).Range(0, 8).Help("In each car, while there are seats");
    field("availableWeapons", &T::availableWeapons);
    field("prefabs", &T::prefabs);
}

namespace {

constexpr int PoolSize = 5, Attempts = 6;
constexpr double SecondsBetweenCars = 1, SecondsAfterFailure = 4;
constexpr float SecondsBeforeFirst = 0.5f;

// A traffic car may wait at the node.
bool IsFree(const Vec3& place, const Quat& rotation) {
    // Half the size of the box: 2.2 m wide, 1 m high and 6 m long. Its centre is raised by a
    // metre, so it begins half a metre above the place and doesn't touch a flat road.
    constexpr Vec3 Half{1.1f, 0.5f, 3};
    return OverlapBox({place + Up, Half, rotation}, {.Triggers = false}).empty();
}

// All around a player who has left the streets, as far away as the nodes from which cars set out else.
std::vector<RigidTransform> FindPlacesOffTheRoad(const Vec3& player) {
    constexpr float Away = 75, Reach = 10, Turn = 30;  // metres, degrees
    std::vector<RigidTransform> places;
    // Twelve directions. Each gives a place only if the cars' mesh is within reach there, and the
    // car faces the player.
    for (float angle = 0; angle < 360; angle += Turn) {
        const Vec3 way = AngleAxis(angle, Up) * Forward;
        const auto place = Navigation::NearestPoint(player + way * Away, Reach, {.AgentType = NavAgentType::Car});
        if (place) places.push_back({*place, LookRotation(-way)});
    }
    return places;
}

// Gives the empty entity unless there is exactly one player, so callers have just one case to
// check.
Entity FindPlayer() {
    World* world = World::FindDefault();
    if (!world) return {};
    const Query<On<PlayerTag>, const LocalToWorld> players(world->Entities());
    return players.Count() == 1 ? players.Single() : Entity();
}

}  // namespace

// --- the player ---

bool ChaserCarEntityTargetProvider::HasTarget() const { return static_cast<bool>(FindPlayer()); }

// Also notes the rotation and measures the speed, so the measured values are only as fresh as the
// last call. Zero is no place to drive to: ask HasTarget first.
Vec3 ChaserCarEntityTargetProvider::GetTarget() {
    const Entity player = FindPlayer();
    if (!player) return Zero;
    const LocalToWorld& place = World::Default().Entities().Get<LocalToWorld>(player);
    lastTargetRotation_ = place.Rotation;
    Measure(place.Position, Stage::Current().Time.Now().Elapsed);
    return place.Position;
}

void ChaserCarEntityTargetProvider::Measure(const Vec3& position, double now) {
    constexpr double Period = 0.25;  // seconds
    constexpr float Change = 1;      // m/s, and more of somebody fast
    constexpr float ShareOfSpeed = 0.2f;
    const double passed = now - measuredTime_;
    // Short steps are skipped, and the old position is kept with its time, so the speed is an
    // average over at least a quarter of a second.
    if (passed < Period) return;
    measuredVelocity_ = (position - measuredPosition_) / static_cast<float>(passed);
    // Compared with the last steady speed, not with the last measured one, so that slow changes
    // add up. At 10 m/s the limit is 1 + 2 = 3 m/s: going on at 12 is no dodge, at 14 it is one.
    if (Distance(measuredVelocity_, steadyVelocity_) > Change + ShareOfSpeed * Length(steadyVelocity_)) {
        steadyVelocity_ = measuredVelocity_;
        lastDodgeTime_ = now;
    }
    measuredPosition_ = position;
    measuredTime_ = now;
}

Vec3 ChaserCarEntityTargetProvider::TargetVelocity() const {
    const World* world = World::FindDefault();
    const auto* velocity = world ? world->Entities().TryGet<VelocityComponent>(FindPlayer()) : nullptr;
    // The entity's own velocity comes first, the measured one is for a player without that
    // component.
    return velocity ? velocity->Value : measuredVelocity_;
}

bool ChaserCarEntityTargetProvider::IsTargetInCar() const {
    const World* world = World::FindDefault();
    return world && world->Entities().Has<CarTag>(FindPlayer());
}

Vec3 ChaserCarEntityTargetProvider::TargetSize() const {
    constexpr Vec3 Person{0.6f, 1.8f, 0.6f};
    const World* world = World::FindDefault();
    const auto* bounds = world && IsTargetInCar() ? world->Entities().TryGet<const BoundsComponent>(FindPlayer()) : nullptr;
    return bounds ? bounds->Size : Person;
}

// --- the chase ---

void ChaserController::Construct(PoliceSceneNpcFactory* policeNpcFactory, PoliceNpcInCarFactory* policeNpcInCarFactory,
                                 GeneralSettingDataSimulation& generalSettingData) {
    interactCarService_ = std::make_unique<AINpcInteractCarService>(policeNpcInCarFactory, policeNpcFactory);
    ReadyForTrigger = generalSettingData.ChasingCarsSupport();
}

void ChaserController::OnCreate() {
    const size_t index = static_cast<size_t>(chasingCarPrefabIndex);
    // Without a pool ShouldSpawn stays false, so a wrong index costs the cars but not the rest.
    if (index >= prefabs.size() || !prefabs[index])
        return Log::Error("ChaserController {}. There is no car {} in its prefabs", Name(), chasingCarPrefabIndex);
    pool_ = PoolManager::Instance().PoolForObject(prefabs[index]->Owner(), PoolSize);
}

void ChaserController::OnEnable() {
    OnStartShooting->Add(this, [this] {
        if (ReadyForTrigger && GetStage().Time.Now().Elapsed > peaceUntil_) StartChase();
    });
}

void ChaserController::OnDisable() {
    OnStartShooting->RemoveOwner(this);
    StopChasing();
}

void ChaserController::SetChasing(bool isChasing) {
    // A call that changes nothing must not restart the routine or the count.
    if (std::exchange(isChasing_, isChasing) == isChasing) return;
    // Ends only the sending. Cars already on the road stay in cars_.
    spawning_.Stop();
    if (!isChasing) return;
    // Cars that still drive from an earlier chase count as sent. With carsInAll at 5 and two of
    // them left, three more come.
    sentCars_ = DrivingCars();
    spawning_ = StartRoutine(Spawn());
}

void ChaserController::StopChasingImmediate() {
    StopChasing();
    // Goes through a copy, since RemoveCar erases from cars_ itself.
    for (const Ref<ChasingCarBehaviour>& car : std::vector(cars_))
        if (car && RemoveCar(*car)) ObjectPoolHelper::ReturnToPool(car->Owner());
    cars_.clear();
}

Routine ChaserController::Spawn() {
    if (carNavMeshSurface) carNavMeshSurface->SetActive(true);
    nextSpawnTime_ = 0;
    co_await Seconds(SecondsBeforeFirst);
    while (carsInAll == 0 || CarsLeft() > 0) {
        if (ShouldSpawn()) TryToSpawn();
        co_await NextFrame();
    }
    isChasing_ = false;
    // Until then the listener in OnEnable ignores shots.
    peaceUntil_ = GetStage().Time.Now().Elapsed + SecondsOfPeace;
}

bool ChaserController::ShouldSpawn() const {
    // A car without its crew no longer takes up room. One that has burnt does until it is removed,
    // unlike in DrivingCars.
    const auto others = std::ranges::count_if(cars_, [](const auto& car) { return car && !car->HasLostCrew(); });
    return pool_ && others < maxCars && (carsInAll == 0 || sentCars_ < carsInAll) &&
           GetStage().Time.Now().Elapsed > nextSpawnTime_;
}

// Those still to come and those on the road: with 5 in all, 3 sent and 2 driving, 2 + 2 = 4 are
// left. For an endless chase it gives 0, so carsInAll must be checked first, as Spawn does.
int ChaserController::CarsLeft() const { return carsInAll == 0 ? 0 : std::max(carsInAll - sentCars_, 0) + DrivingCars(); }

int ChaserController::DrivingCars() const {
    const auto drives = [](const Ref<ChasingCarBehaviour>& car) {
        const auto* health = car ? car->Owner().Get<IHealth>() : nullptr;
        return car && !car->HasLostCrew() && (!health || health->IsAlive());
    };
    return static_cast<int>(std::ranges::count_if(cars_, drives));
}

const SceneObject* ChaserController::Nearest(const Vec3& from) const {
    std::vector<const SceneObject*> driving;
    for (const Ref<ChasingCarBehaviour>& car : cars_)
        if (car && car->IsActiveAndEnabled() && !car->HasLostCrew()) driving.push_back(&car->Owner());
    return VectorExtensions::FindClosestTarget(driving, from);
}

void ChaserController::TryToSpawn() {
    Query<On<TrafficNodeAvailableTag>, Present<TrafficNodeSettingsComponent>, const LocalToWorld> nodes(
        World::Default().Entities());
    // Only nodes near the camera are asked, or cars would set out all over the city.
    CullComponentsExtension::InitStateQuery(nodes, CullState::CloseToCamera);
    std::vector<RigidTransform> places;
    nodes.Each([&](const LocalToWorld& at) { places.push_back({at.Position, at.Rotation}); });
    // Before the places in sight are dropped: a player on a street who sees every node gets no car
    // from off the road.
    if (places.empty() && target_.HasTarget()) places = FindPlacesOffTheRoad(target_.GetTarget());
    const double now = GetStage().Time.Now().Elapsed;
    // Holds for a car that was sent and for places that were all seen. Only a real failure, at the
    // end, sets the longer wait.
    nextSpawnTime_ = now + SecondsBetweenCars;
    const bool areSeen = std::erase_if(places, [](const RigidTransform& place) { return IsCarSeen(place.Position); }) > 0;
    if (areSeen && places.empty()) return;  // until he looks elsewhere
    // The draws are independent, so one place may be tried twice.
    for (int attempt = 0; attempt < Attempts && !places.empty(); ++attempt) {
        const RigidTransform place = places[SharedRandom().NextInt(0, static_cast<int>(places.size()))];
        if (IsFree(place.Position, place.Rotation) && SpawnCar(place.Position, place.Rotation)) return;
    }
    nextSpawnTime_ = now + SecondsAfterFailure;
}

int ChaserController::FreeIndex() const {
    int index = 0;
    while (std::ranges::any_of(cars_, [&](const auto& car) { return car && car->ChaseIndex == index; })) ++index;
    // The lowest number that no car in the list has: with 0 and 2 taken it gives 1. The numbers of
    // removed cars are used again.
    return index;
}

bool ChaserController::SpawnCar(const Vec3& node, const Quat& nodeRotation) {
    // The target is checked first, so that no car leaves the pool for nothing.
    SceneObject* object = target_.HasTarget() ? pool_->Pop() : nullptr;
    auto* car = object ? object->Get<ChasingCarBehaviour>() : nullptr;
    if (!car) return false;
    const Vec3 forward = nodeRotation * Forward;
    // A node whose direction leads away from the player still serves, but the car is turned round.
    const bool leadsToTarget = Dot(Flat(target_.GetTarget() - node), forward) > 0;

    // The index is sought before the car joins cars_, or an old number of its own could count as
    // taken.
    car->Initialize(&target_, SceneCamera::Main(GetStage()), FreeIndex());
    if (auto* seats = object->Get<CarSlots>()) SeatCrew(*seats);
    car->OutOfTargetRange.Add(this, [this](ChasingCarBehaviour& lost) {
        // A car that was shaken off stays counted as sent and brings the end nearer. One that fell
        // behind otherwise gives its number back. One without a crew changes neither count.
        if (!lost.HasLostCrew()) {
            isLastShakenOff_ = lost.IsShakenOff();
            if (isLastShakenOff_) ++shakenOff_;
            else --sentCars_;  // another one comes for it
        }
        // Goes back to the pool only if it was still in the list, so a car already removed isn't
        // returned again.
        if (RemoveCar(lost)) ObjectPoolHelper::ReturnToPool(lost.Owner());
    });
    car->CrewLost.Add(this, [this] { isLastShakenOff_ = false; });
    // Here the car is only forgotten, not returned to the pool.
    car->Gone.Add(this, [this, car] { RemoveCar(*car); });
    if (auto* health = object->Get<HealthBehaviourBase>()) {
        health->OnDeath.Add(this, [this](HealthBehaviourBase&) { isLastShakenOff_ = false; });
        health->OnDeathEffectFinished.Add(this, [this, car](HealthBehaviourBase&) { RemoveCar(*car); });
    }
    car->SetPositionAndRotation(node + spawnOffset, LookRotation(leadsToTarget ? forward : -forward));
    // Enabled last, when its target, crew, listeners and place are all set.
    car->SetEnabled(true);
    cars_.push_back(car);
    ++sentCars_;
    OnCarsChanged();
    return true;
}

void ChaserController::SeatCrew(CarSlots& seats) {
    if (!interactCarService_) return;
    // The seats need the service before anybody can enter.
    seats.Initialize(*interactCarService_);
    for (int i = 0; i < initialNpcInCarCount; ++i) {
        const CarSlot* seat = seats.EnterCar(defaultNpcID, nullptr, /*driver=*/false);
        auto* officer = seat ? dynamic_cast<NpcBehaviourBase*>(seat->NpcInCar()) : nullptr;
        if (!officer || availableWeapons.empty()) continue;
        NpcWeaponHolder& holder = officer->WeaponHolder();
        holder.ReleaseWeaponOnDisable = false;
        // Old weapons go back first, so an officer holds just the one drawn by chance.
        holder.ReturnWeapons();
        holder.InitializeWeapon(availableWeapons[SharedRandom().NextInt(0, static_cast<int>(availableWeapons.size()))]);
    }
}

// A car that is far behind, or has burnt out, makes room for another.
bool ChaserController::RemoveCar(ChasingCarBehaviour& car) {
    // Several events may report the same car. Only the first finds it in the list, removes the
    // listeners and returns true. The listeners must go because the pool gives the same object out
    // again, and SpawnCar would add them twice.
    if (std::erase(cars_, &car) == 0) return false;
    car.OutOfTargetRange.RemoveOwner(this);
    car.CrewLost.RemoveOwner(this);
    car.Gone.RemoveOwner(this);
    if (auto* health = car.Owner().Get<HealthBehaviourBase>()) {
        health->OnDeath.RemoveOwner(this);
        health->OnDeathEffectFinished.RemoveOwner(this);
    }
    OnCarsChanged();
    return true;
}

// A single car has to stay behind the player; from two on they may come alongside. Runs after each
// change of the list, so that the last one left loses that right.
void ChaserController::OnCarsChanged() {
    for (const Ref<ChasingCarBehaviour>& car : cars_)
        if (car) car->CanSideChasing = cars_.size() > 1;
}

}  // namespace city
