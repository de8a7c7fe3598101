/*
 * Brings the player into a scene in one of three ways: as a band of characters that are entities,
 * as a single scene object, or as a free camera. Both ways with characters block the triggers,
 * then ask the session for a last place and for a car that stands here; a last place outweighs a
 * start in the car. What comes of it goes back to the session through LinkNpc and LastCar, and
 * other systems learn of it through the single PlayerInteractCarStateComponent, where there is
 * one. Throughout, index 0 of the band is the player and higher ones are friends.
 */
#include "city/player/spawn/Spawners.h"

#include "city/core/CopyTransform.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/EntityPools.h"
#include "city/core/HybridEntity.h"
#include "city/core/Trackers.h"
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/npc/CarSlots.h"
#include "city/player/Components.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/player/PlayerSession.h"
#include "city/player/start/StartPlace.h"
#include "city/props/Components.h"
#include "engine/base/Random.h"
#include "engine/entities/Query.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

constexpr float SpawnRadius = 2;  // metres: the band does not appear in one point

// The square root spreads the points evenly over the disc; without it they would crowd at the
// middle. A draw of 0.25 gives a distance of 1, so a quarter of the points fall into the inner
// circle, which has a quarter of the area.
Vec3 RandomPointAround(const Vec3& middle) {
    const float distance = SpawnRadius * std::sqrt(SharedRandom().NextFloat());
    return middle + AngleAxis(SharedRandom().NextFloat(0, 360), Up) * Forward * distance;
}

// Whoever appeared upon a traffic light or a bin would knock it over.
std::vector<Vec3> PropsNear(const Vec3& middle) {
    // Must be at least SpawnRadius plus the gap that FindFreePlace keeps, 2 + 0.8 = 2.8, or a prop
    // close to the rim of the disc would be missed.
    constexpr float Near = 4;  // metres
    std::vector<Vec3> props;
    Query<const PropsComponent>(DefaultWorldUtils::EntityManager()).Each([&](const PropsComponent& prop) {
        if (Distance(prop.InitialPosition, middle) < Near) props.push_back(prop.InitialPosition);
    });
    return props;
}

Vec3 FindFreePlace(const Vec3& middle, std::span<const Vec3> taken) {
    constexpr float Apart = 0.8f;  // metres
    // The first draw counts too, so at most 49 repeats follow. If all fail, the last place is used
    // although it is taken: a crowded band is better than a missing one.
    constexpr int MostDraws = 50;
    const auto isTaken = [&](const Vec3& place) {
        return std::ranges::any_of(taken, [&](const Vec3& other) { return Distance(place, other) < Apart; });
    };
    Vec3 place = RandomPointAround(middle);
    for (int draw = 1; draw < MostDraws && isTaken(place); ++draw) place = RandomPointAround(middle);
    return place;
}

// Does nothing in a world without the component, so callers need not ask first.
void Announce(PlayerInteractCarState state) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (entities.HasSingle<PlayerInteractCarStateComponent>())
        entities.EditSingle<PlayerInteractCarStateComponent>().PlayerInteractCarState = state;
}

// The hull goes by way of its entity, which the pool destroys, so it must carry an
// IHybridEntityRef.
void Retire(const SceneObject& hull) {
    PoolEntityUtils::DestroyEntity(DefaultWorldUtils::EntityManager(), Ref(hull.Get<IHybridEntityRef>())->RelatedEntity());
}

// A player who comes through a door has it at his back. A new one looks north, since houses there show him their doors.
RigidTransform FirstPlace(const PlayerSession& session, const Vec3& spawnPosition, const Quat& spawnRotation) {
    return {spawnPosition, session.CameThroughDoor() ? spawnRotation : Identity};
}

// What the player left comes back as he left it, or drivers would not see it. See PlayerInteractCarSystem::Leave.
Entity Park(PlayerCarSpawner& cars, const CarData& car) {
    const SceneObject* hull = cars.Spawn(car.CarModel, {.At = car.Place, .Health = car.CurrentHealth, .Paint = car.Paint});
    // An empty Entity stands for "no car"; both callers store it in LastCar as it is.
    if (!hull) return {};
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    const Entity parked = Ref(hull->Get<IHybridEntityRef>())->RelatedEntity();
    // The player is on foot now, so a search for PlayerTag must not come upon the car he left.
    entities.Remove<PlayerTag>(parked);
    if (entities.Has<VehicleInputReader>(parked)) entities.Set(parked, VehicleInputReader::GetBrake());
    return parked;
}

// Whoever finds no seat waits beside the car's rear: before it, he would be run over.
Vec3 PavementBehind(const RigidTransform& car, const Vec3& otherwise) {
    constexpr float Behind = 5;  // metres from its middle
    const auto* city = DefaultWorldUtils::EntityManager().TrySingle<CityLayoutReference>();
    // Counted against the way the car faces: one that stands at 20 along its own forward axis
    // gives a point at 15.
    const Vec3 rear = car.Position - car.Rotation * Forward * Behind;
    // Without a layout, or without roomy pavement near that point, the caller's own place serves.
    return city ? FindRoomyPavement(*city->Layout, rear).value_or(otherwise) : otherwise;
}

}  // namespace

// `index` must lie within the band, as it is not checked. A missing factory, object or
// NpcBehaviourBase gives null before the session is touched, so only an initialised character is
// ever linked. The player gets -1 as his local spawn index, friends get their place in the band.
SceneObject* SpawnOnFoot(PlayerSession& session, INpcFactory* factory, int index, const RigidTransform& at) {
    const bool isPlayer = index == 0;
    CharacterSessionData& character = session.CurrentSessionData().TotalCharaterData[static_cast<size_t>(index)];
    SceneObject* object = factory ? factory->Get(character.NpcId, at.Position, at.Rotation) : nullptr;
    auto* npc = object ? object->Get<NpcBehaviourBase>() : nullptr;
    if (!npc) return nullptr;
    npc->Initialize(at.Position, /*localSpawnIndex=*/isPlayer ? -1 : index);
    session.LinkNpc(*npc, character);
    return object;
}

SceneObject* DefaultPlayerCitySpawner::Spawn(const PlayerSpawnDataConfig& config, const Vec3& spawnPosition,
                                             const Quat& spawnRotation) {
    // Set before anyone appears, and still set when this returns.
    triggerProccesor_.TriggerIsBlocked = true;
    const std::optional<RigidTransform> lastPlace = playerSession_.SpawnPlace();
    const std::optional<CarData> car = playerSession_.CarHere();
    // Whoever has a last place stands there, even if the settings ask for a car; the car is then
    // parked further down.
    const bool startsInCar = config.currentSpawnPlayerType == SpawnPlayerType::Car && !lastPlace;
    // No car here, or nobody able to drive it, is no failure: the band then appears on foot.
    if (startsInCar)
        if (SceneObject* driven = car ? SpawnInCar(*car, spawnPosition) : nullptr) return driven;

    SceneObject* player = SpawnBand(lastPlace.value_or(FirstPlace(playerSession_, spawnPosition, spawnRotation)));
    Announce(PlayerInteractCarState::OutOfCar);
    // After a start in the car that failed, the same car is not tried again as a parked one.
    if (car && !startsInCar) playerSession_.LastCar = Park(playerCarSpawner_, *car);
    return player;
}

SceneObject* DefaultPlayerCitySpawner::SpawnInCar(const CarData& car, const Vec3& pavement) {
    SceneObject* hull =
        playerCarSpawner_.Spawn(car.CarModel, {.At = car.Place, .Health = car.CurrentHealth, .HasDriver = true});
    auto* seats = hull ? hull->Get<ICarSlots>() : nullptr;
    if (!seats) return nullptr;
    auto& band = playerSession_.CurrentSessionData().TotalCharaterData;
    // Filled when the first friend finds no seat, together with the props around it. Later friends
    // use the same place and list, so they keep apart from each other, and a car with room for all
    // costs no search.
    std::optional<Vec3> place;  // for all who find no seat
    std::vector<Vec3> taken;
    for (int index = 0; index < std::ssize(band); ++index) {
        CharacterSessionData& character = band[static_cast<size_t>(index)];
        const bool isDriver = index == 0;
        // Null as the second argument, since there is no object yet to put into the seat;
        // SeatInCar hands over its player there. The link is made inside the callback, where the
        // slot already has its NPC. In there, `taken` is the slot and hides the list of places
        // outside.
        const CarSlot* seat = seats->EnterCar(character.NpcId, nullptr, isDriver, [&](CarSlot& taken) {
            playerSession_.LinkNpc(dynamic_cast<NpcBehaviourBase&>(*taken.NpcInCar()), character);
        });
        // The driver comes first, so if he fails no friend sits in the car yet and it can be
        // retired with nobody inside.
        if (!seat && isDriver) {
            Retire(*hull);
            return nullptr;
        }
        if (seat) continue;
        if (!place) taken = PropsNear(place.emplace(PavementBehind(car.Place, pavement)));
        // Friends look along Identity whatever way the car faces. One who cannot be made is left
        // out, and the others still come.
        SpawnOnFoot(index, {*place, Identity}, taken);
    }
    Announce(PlayerInteractCarState::InCar);
    return hull;
}

// One list of taken places goes through the whole loop and grows by one with each character, so
// friends avoid the props, the player and each other. Null means that the player could not be
// made, even if friends were.
SceneObject* DefaultPlayerCitySpawner::SpawnBand(const RigidTransform& around) {
    SceneObject* player = nullptr;
    std::vector<Vec3> taken = PropsNear(around.Position);
    const int size = static_cast<int>(playerSession_.CurrentSessionData().TotalCharaterData.size());
    for (int index = 0; index < size; ++index) {
        SceneObject* object = SpawnOnFoot(index, around, taken);
        if (index == 0) player = object;
    }
    return player;
}

SceneObject* DefaultPlayerCitySpawner::SpawnOnFoot(int index, const RigidTransform& around, std::vector<Vec3>& taken) {
    const bool isPlayer = index == 0;
    INpcFactory* factory = isPlayer ? playerNpcFactory_ : playerMobNpcFactory_;
    // FindFreePlace looks at the list before emplace_back makes it longer, so its view of the
    // elements stays valid. The place is kept even if the character then fails to appear.
    const Vec3 place = taken.emplace_back(FindFreePlace(around.Position, taken));
    // The namespace is needed: the method of the same name hides the free function.
    return city::SpawnOnFoot(playerSession_, factory, index, {place, around.Rotation});
}

SceneObject* HybridScenePlayerSpawner::Spawn(const PlayerSpawnDataConfig& config, const Vec3& spawnPosition,
                                             const Quat& spawnRotation) {
    triggerProccesor_.TriggerIsBlocked = true;
    const std::optional<RigidTransform> lastPlace = playerSession_.SpawnPlace();
    const auto [place, rotation] = lastPlace.value_or(FirstPlace(playerSession_, spawnPosition, spawnRotation));
    // The character is the one selected in the config, not the first of the session's band as in
    // DefaultPlayerCitySpawner.
    SceneObject* player = playerNpcFactory_ ? playerNpcFactory_->Get(config.selectedNpcID, place, rotation) : nullptr;
    if (!player) return nullptr;
    player->SetPositionAndRotation(place, rotation);
    CharacterSessionData* character = playerSession_.CurrentSessionData().CurrentSelectedPlayer();
    // An object without NpcBehaviourBase, or a session without a selected character, still gives a
    // player, but one without weapons and without a link to the session.
    if (auto* npc = player->Get<NpcBehaviourBase>(); npc && character) {
        npc->CanControl = true;
        armoury_.Arm(*npc);
        npc->WeaponHolder().SetFactionType(FactionType::Player);
        playerSession_.LinkNpc(*npc, *character);
    }
    const std::optional<CarData> car = playerSession_.CarHere();
    const bool startsInCar = config.currentSpawnPlayerType == SpawnPlayerType::Car && !lastPlace;
    // The player already stands at his place before the car is tried, so a failure needs no
    // repair: he simply stays on foot.
    if (SceneObject* driven = car && startsInCar ? SeatInCar(*player, *car) : nullptr) return driven;
    if (car && !startsInCar) playerSession_.LastCar = Park(playerCarSpawner_, *car);
    return player;
}

// It waits below its seat, and gets out as the same object.
SceneObject* HybridScenePlayerSpawner::SeatInCar(SceneObject& player, const CarData& car) {
    const auto* character = player.Get<INpcIDProvider>();
    SceneObject* hull =
        playerCarSpawner_.Spawn(car.CarModel, {.At = car.Place, .Health = car.CurrentHealth, .HasDriver = true});
    if (!hull) return nullptr;
    auto* seats = hull->Get<ICarSlots>();
    // The player object itself is handed over as the driver, so no second character is made. If
    // any of the three conditions fails, the hull is retired and the player is left as he was.
    if (character && seats && seats->EnterCar(character->ID(), &player, /*driver=*/true)) {
        Announce(PlayerInteractCarState::InCar);
        return hull;
    }
    Retire(*hull);
    return nullptr;
}

// The camera is placed up to three times, and the last one that applies wins: the spawn point,
// then the sights of the city, then the scene's own camera.
SceneObject* FreeFlyCameraCitySpawner::Spawn(const PlayerSpawnDataConfig&, const Vec3& spawnPosition,
                                             const Quat& spawnRotation) {
    constexpr float Height = 12, Pitch = 10;
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    SceneObject& flight = factory_.Spawn(spawnPosition + Up * Height, spawnRotation * FromEuler({Pitch, 0, 0}));
    // Over a street and along it, or the first way ahead would end at a house.
    if (const auto* city = entities.TrySingle<CityLayoutReference>()) {
        const CitySights& sights = city->Layout->Sights;
        // One length of the street away from the crossing, looking back at it. With a street of 30
        // along one axis, the flight begins 30 from the crossing and 12 above it.
        flight.SetPositionAndRotation(sights.Crossing + sights.Street + Up * Height,
                                      LookRotation(-Flat(sights.Street)) * FromEuler({Pitch, 0, 0}));
    }
    // A spawn position of exactly zero counts as not chosen, and the flight then takes over the
    // view the scene already has.
    if (const SceneCamera* camera = SceneCamera::Main(Stage::Current()); camera && spawnPosition == Zero)
        flight.SetPositionAndRotation(camera->Owner().Position(), camera->Owner().Rotation());
    if (auto* controls = flight.Get<BasicFlight>(); controls && sticks_) controls->Initialize(*sticks_);

    // This entity stands in for a character: it carries PlayerTag and takes its transform from the
    // flight, so systems that look for the player find the camera.
    AttachAtObject(entities, entities.Create(PlayerTag{}, CopyTransformFromSceneObject{}), flight);
    Announce(PlayerInteractCarState::OutOfCar);
    return &flight;
}

}  // namespace city
