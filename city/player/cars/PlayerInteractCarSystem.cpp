#include "city/player/cars/PlayerInteractCarSystem.h"

#include "city/core/Groups.h"
#include "city/core/HarmToPlayer.h"
#include "city/pedestrians/PedestrianInitUtils.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/InteractCarUtils.h"
#include "engine/base/Random.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/Components.h"

namespace city {

namespace {

SceneObject* ObjectOf(const EntityManager& entities, Entity entity) {
    const auto* link = entities.TryGet<SceneObjectLink>(entity);
    return link ? link->Object.Get() : nullptr;
}

bool CanBeTaken(const EntityManager& entities, Entity car) {
    const auto* health = entities.TryGet<HealthComponent>(car);
    return entities.Has<CarTag>(car) && !entities.IsOn<PooledEventTag>(car) && (!health || health->IsAlive());
}

}  // namespace

void PlayerInteractCarSystem::Initialize(IPlayerInteractCarService& playerInteractCarService, ICarConverter& carConverter) {
    playerInteractCarService_ = &playerInteractCarService;
    carConverter_ = &carConverter;
    Enabled = true;
}

void PlayerInteractCarSystem::OnUpdate() {
    CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
    if (PassHarmOn()) return Leave(commands);
    const EnterCarState wish = request_->EnterCarState;
    if (wish == EnterCarState::Default || (wish == EnterCarState::Leave && IsTooFastToLeave())) return;
    Entities().EditSingle<PlayerEnterCarStateComponent>() = {};
    if (wish == EnterCarState::Enter) Enter(commands);
    else Leave(commands);
}

void PlayerInteractCarSystem::Announce(CommandBuffer& commands, PlayerInteractCarState state) {
    commands.Set(Entities().SingleEntity<PlayerInteractCarStateComponent>(), PlayerInteractCarStateComponent{state});
}

// --- in ---

void PlayerInteractCarSystem::Enter(CommandBuffer& commands) {
    if (characters_.Count() != 1) return;
    const Entity character = characters_.Single();
    const Entity oldCar = Entities().Get<PlayerNpcComponent>(character).AvailableCarEntity;
    SceneObject* object = ObjectOf(Entities(), character);
    if (!object || !CanBeTaken(Entities(), oldCar)) return;
    const bool hasDriver = Entities().Has<HasDriverTag>(oldCar);
    const Entity car = TakeOver(commands, oldCar, *object);
    if (!car) return;
    if (hasDriver) ParkingSpawnHelper::PutOutDriver(commands, GetWorld(), oldCar);

    if (Entities().Exists(character)) PoolEntityUtils::DestroyEntity(Entities(), character);  // else it went with its object
    StartEngine(commands, car, oldCar);
    secondsInFlames_ = 0;
    if (!Entities().Has<PlayerTag>(car)) commands.Add<PlayerTag>(car);
    Announce(commands, PlayerInteractCarState::InCar);
    SendBandTo(car);
}

Entity PlayerInteractCarSystem::TakeOver(CommandBuffer& commands, Entity oldCar, SceneObject& character) {
    const Entity car = carConverter_->Convert(commands, oldCar, CarType::Player);
    SceneObject* hull = ObjectOf(Entities(), car);
    const bool isSeated = hull && playerInteractCarService_->EnterCar(*hull, character);
    if (car && car != oldCar) PoolEntityUtils::DestroyEntity(commands, isSeated ? oldCar : car);
    // The two stand in one place.
    if (isSeated && car != oldCar && Entities().Has<PhysicsWorldIndex>(oldCar))
        commands.Set(oldCar, PhysicsWorldIndex{.Value = PhysicsWorldIndex::Parked});
    return isSeated ? car : Entity();
}

void PlayerInteractCarSystem::StartEngine(CommandBuffer& commands, Entity car, Entity oldCar) {
    const bool ignites = ignition_ && ignition_->HasIgnition && !Entities().Has<HasDriverTag>(oldCar);
    InteractCarUtils::EnterCar(
        commands, Entities(), car,
        {models_.Get(), *sounds_, Entities().Get<CarModelComponent>(car).Value, Entities().Get<LocalToWorld>(oldCar).Position},
        {.InViewOfCamera = true, .Ignite = ignites});
}

void PlayerInteractCarSystem::SendBandTo(Entity car) {
    for (const Entity member : band_.Snapshot()) {
        Entities().Edit<PlayerMobNpcComponent>(member).TargetCarEntity = car;
        Entities().Add<NpcShouldEnterCarTag>(member);
    }
}

// --- out ---

// PlayerVehicleInputSystem brakes meanwhile.
bool PlayerInteractCarSystem::IsTooFastToLeave() const {
    constexpr float Walking = 2;  // m/s
    const auto* speed = players_.Count() == 1 ? Entities().TryGet<SpeedComponent>(players_.Single()) : nullptr;
    return speed && Entities().Has<CarTag>(players_.Single()) && std::abs(speed->Value) > Walking;
}

// Of the shots that the car no longer stops, every second one stays in a door or a seat.
bool PlayerInteractCarSystem::PassHarmOn() {
    constexpr int ShotsForOneThatHurts = 2;
    const Entity car = players_.Count() == 1 ? players_.Single() : Entity();
    auto* health = Entities().Has<CarTag>(car) ? Entities().TryEdit<HealthComponent>(car) : nullptr;
    SceneObject* hull = health ? ObjectOf(Entities(), car) : nullptr;
    if (!HealthOfDriver(hull)) return false;
    const int shots = health->Overkill / ShotsForOneThatHurts;
    health->Overkill -= shots * ShotsForOneThatHurts;
    if (shots > 0) playerInteractCarService_->HurtSomebodyIn(*hull, shots);
    if (DoFlamesReachDriver(car)) {
        constexpr int DeadlyBurns = 12;  // of somebody who was well
        const int damage = (playerInteractCarService_->FullHealthOfDriver(*hull) + DeadlyBurns - 1) / DeadlyBurns;
        RememberHarm(Entities(), car, DamageCause::Fire, damage);
        HealthOfDriver(hull)->TakeDamage(damage);
    }
    return !HealthOfDriver(hull)->IsAlive();
}

// Once a second, after the car has stood for a while. The wind keeps them off whoever drives, but a car that is only shoved
// does not drive.
bool PlayerInteractCarSystem::DoFlamesReachDriver(Entity car) {
    constexpr float UntilTheyReachHim = 3, BetweenBurns = 1;
    const float seconds = secondsInFlames_ + (StandsInFlames(Entities(), car) ? Time().Delta : -Time().Delta);
    secondsInFlames_ = IsEngineBurning(Entities(), car) ? std::max(seconds, 0.0f) : 0;
    if (secondsInFlames_ < UntilTheyReachHim) return false;
    secondsInFlames_ -= BetweenBurns;
    return true;
}

void PlayerInteractCarSystem::Leave(CommandBuffer& commands) {
    if (players_.Count() != 1) return;
    const Entity car = players_.Single();
    SceneObject* hull = ObjectOf(Entities(), car);
    if (!hull || !Entities().Has<CarTag>(car)) return;
    commands.Remove<PlayerTag>(car);
    commands.Remove<HasDriverTag>(car);
    const auto* health = Entities().TryGet<HealthComponent>(car);
    const bool willBurst = health && (health->Value == 1 || IsEngineBurning(Entities(), car));
    if (willBurst) LightFuse(Entities(), car, Time().Elapsed);
    if (Entities().Has<VehicleInputReader>(car)) commands.Set(car, VehicleInputReader::GetBrake());
    InteractCarUtils::ExitCar(
        {models_.Get(), *sounds_, Entities().Get<CarModelComponent>(car).Value, Entities().Get<LocalToWorld>(car).Position});
    InteractCarUtils::StopEngine(commands, car, /*removeDriverAfter=*/true);
    playerInteractCarService_->ExitCar(*hull);
    Announce(commands, willBurst ? PlayerInteractCarState::OutOfCar : PlayerInteractCarState::CloseToCar);
    RecallBand();
}

// Also those who wait at the car for a seat.
void PlayerInteractCarSystem::RecallBand() {
    for (const Entity member : band_.Snapshot()) {
        Entities().Edit<PlayerMobNpcComponent>(member).TargetCarEntity = {};
        Entities().Remove<NpcShouldEnterCarTag>(member);
        Entities().Remove<NpcEnterCarTag>(member);
    }
}

SYSTEM(PlayerInteractCarSystem).In<StructuralSystemGroup>();

}  // namespace city
