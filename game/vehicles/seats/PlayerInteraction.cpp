/*
 * Finds the vehicle seat that a player can ask for, sends his wish to enter or leave, and carries
 * him through the ride. Each frame the local player looks for a door or a locked car and stores
 * the result; when he uses it, Ask sends a command, which checks the request and passes it on to
 * the vehicle. Take is where his place changes: it boards him, animates him or puts him down at a
 * free exit. While he has a place, OnFrame keeps him at a point of his seat, so whatever else
 * would move him is switched off until he alights.
 */
#include "game/vehicles/PlayerInteraction.h"

#include "engine/animation/Animator.h"
#include "engine/navigation/NavObstacle.h"
#include "engine/net/NetworkTransform.h"
#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"
#include "game/combat/Health.h"
#include "game/rig/LabelsInSight.h"
#include "game/rig/MotionAnimator.h"
#include "game/rig/PlayerCameras.h"
#include "game/rig/ThirdPersonController.h"
#include "game/screens/Attention.h"
#include "game/screens/WarningTextManager.h"
#include "game/vehicles/Vehicle.h"
#include "game/vehicles/VehicleEnter.h"
#include "game/vehicles/harm/ExplodedVehicle.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(PlayerInteraction) {
    // OnFrame copies the position of a seat point, so if it ran before the vehicle moved, the
    // rider would trail a frame behind.
    field.Order(-800);  // after its vehicle
    field("interactionColliderLayer", Named<Layers::Names>(&PlayerInteraction::interactionColliderLayer))
        .Help("The doors, and what hides them");
}
NETWORKED(PlayerInteraction, "PlayerInteraction") {
    net.Command<&PlayerInteraction::CmdRequestEntering>();
    net.Command<&PlayerInteraction::CmdRequestExiting>();
}

namespace {

constexpr float Beside = 1.2f;                                 // metres from a door
constexpr float AllInReach = PlayerInteraction::Reach - 0.2f;  // the server may see him a little farther away

// A component that the object lacks is passed over, so callers needn't check for it.
template <typename T>
void Switch(const SceneObject& object, bool isOn) {
    if (T* component = object.Get<T>()) component->SetEnabled(isOn);
}

// Compares places along the vehicle's own length, so its heading doesn't matter. With the driver
// at z 0.4, a seat at 0.5 is in his row, and a bench at -0.6 is not, being 1.0 away. A seat
// without a point counts as z 0.
bool IsBesideTheDriver(const VehicleSync& vehicle, const Seat& seat) {
    constexpr float Row = 0.5f;  // metres
    const auto placeOf = [&](const Seat& one) {
        return one.SeatPoint ? vehicle.Owner().ToLocal(one.SeatPoint->Position()).z : 0;
    };
    return std::ranges::any_of(vehicle.seats,
                               [&](const Seat& one) { return one.DriverSeat && std::abs(placeOf(one) - placeOf(seat)) < Row; });
}

}  // namespace

bool PlayerInteraction::IsDead() const {
    const Health* health = Owner().Get<Health>();
    return health && !health->CanBeHarmed();
}

// Wider than IsDead: whoever is still falling from a vehicle can't look for a door or ask for a
// seat either.
bool PlayerInteraction::IsLying() const {
    const Health* health = Owner().Get<Health>();
    return health && (!health->CanBeHarmed() || health->isFallingFromCar);
}

void PlayerInteraction::OnStart() {
    const auto leave = [this] {
        // The vehicle is told first, while he still has his place; Take then empties it. For
        // somebody on foot Take({}) finds nothing to change and returns.
        if (VehicleSync* vehicle = MyVehicle()) vehicle->Free(*this);
        Take({});
    };
    if (Health* health = Owner().Get<Health>()) health->OnDied.Add(this, leave);
    if (NetPlayer* player = Owner().Get<NetPlayer>()) player->OnLeaving.Add(this, [leave](NetPlayer&) { leave(); });
}

// Asking

// Of the vehicle that he faces, or else of the nearest one with a seat for him: nobody has to turn to it, and a ray doesn't hit
// the trigger that it begins in.
const VehicleEnter* PlayerInteraction::FindDoor(float around) const {
    constexpr float Ahead = 3;  // metres
    // With the layer of cars in the mask, looking at the bodywork counts as facing the vehicle,
    // not just looking at a door.
    const uint32_t doorsAndSides = interactionColliderLayer | Layers::MaskOf("Car");
    const std::optional<Hit> hit = CastRay(Hand(), Owner().Forward(), Ahead, {.Layers = doorsAndSides, .WorldOf = &Owner()});
    const VehicleEnter* ahead = hit ? hit->Object->Get<VehicleEnter>() : nullptr;
    // A door leads to its vehicle, and any other part to the VehicleSync above it. Scenery has
    // none, so the search goes on with the nearest doors.
    const VehicleSync* faced = ahead ? ahead->vehicle.Get() : hit ? hit->Object->GetInParents<VehicleSync>() : nullptr;
    // The ray reaches 3 m, but a faced vehicle counts only if one of its doors is within
    // AllInReach, as the command turns down doors beyond Reach.
    const VehicleEnter* best = faced && !DoorsWithin(AllInReach, faced).empty() ? FindDoorOf(*faced) : nullptr;
    // Goes through the vehicles in the order of their nearest doors until one has a seat for him.
    // One whose seats are all refused doesn't hide the next.
    for (const VehicleEnter* door : best ? std::vector<const VehicleEnter*>() : DoorsWithin(around))
        if (!best) best = FindDoorOf(*door->vehicle);
    return best;
}

Vec3 PlayerInteraction::Hand() const {
    constexpr float Height = 0.8f;  // metres
    return Owner().Position() + Owner().Up() * Height;
}

// The nearest point of it.
Vec3 PlayerInteraction::SideOf(const VehicleSync& vehicle) const {
    const BoxCollider* hull = vehicle.Owner().Get<BoxCollider>();
    return hull ? hull->NearestPoint(Hand()) : vehicle.Owner().Position();
}

// Needs a door with a vehicle. DoorsWithin drops those without one.
static const Seat& SeatOf(const VehicleEnter& door) { return door.vehicle->seats[door.SeatToAskFor()]; }

// Measured to the point where one enters, which needn't be where the door's collider is, so the
// order by way can differ from the order by collider.
float PlayerInteraction::WayTo(const VehicleEnter& door) const {
    const Ref<SceneObject>& point = SeatOf(door).EnterPoint;
    return Distance((point ? *point : door.Owner()).Position(), Owner().Position());
}

// The nearest first.
std::vector<const VehicleEnter*> PlayerInteraction::DoorsWithin(float reach, const VehicleSync* vehicle) const {
    std::vector<const VehicleEnter*> found;
    for (const Collider* each : OverlapSphere(Hand(), reach, {.Layers = interactionColliderLayer, .WorldOf = &Owner()})) {
        const VehicleEnter* door = each->Owner().Get<VehicleEnter>();
        if (door && door->vehicle && (!vehicle || door->vehicle == vehicle)) found.push_back(door);
    }
    std::ranges::stable_sort(found, {}, [&](const VehicleEnter* door) { return WayTo(*door); });
    return found;
}

// Where nobody drives, he takes the wheel, wherever he stands, and else the seat beside the driver: friends sit side by side.
// Then it is the nearest free one, before he pulls out a driver at another door. Who only runs past, or towards the vehicle, is
// not offered another seat than the wheel, and a driver is pulled out only by who stands beside the vehicle.
const VehicleEnter* PlayerInteraction::FindDoorOf(const VehicleSync& vehicle) const {
    constexpr float AroundIt = 5;                                     // metres
    constexpr float ForTheWheel = 10, ForCompany = 5, ForPeace = 10;  // metres that these are worth
    std::vector<const VehicleEnter*> near = DoorsWithin(AroundIt, &vehicle);
    // Taken before the list is thinned out: it stays the door he stands at even if its seat can't
    // be entered, and then no other door counts as his own.
    const VehicleEnter* const own = near.empty() ? nullptr : near.front();
    const bool isBesideIt = !DoorsWithin(Beside, &vehicle).empty();
    std::erase_if(near, [&](const VehicleEnter* door) {
        // For who is farther than Beside from its doors: the wheel if nobody drives, and other
        // seats once he has stood still.
        const bool isOffered = isBesideIt || (SeatOf(*door).DriverSeat ? !vehicle.Driver() : StandsStill());
        return !isOffered || !vehicle.CanBeEntered(door->SeatToAskFor());
    });
    // The lowest sum wins. Say he is 1 m from the seat beside the driver's and 3 m from the wheel.
    // With nobody driving, the wheel gets 3 - 10 = -7 against 1 - 5 = -4 and wins. With a driver
    // it gets 3 + 10 = 13, and he sits down beside him. At the driver's own door it is 1 - 10 = -9
    // against 3 - 5 = -2, so he pulls the driver out.
    const auto best = std::ranges::min_element(near, {}, [&](const VehicleEnter* door) {
        const Seat& seat = SeatOf(*door);
        if (!seat.DriverSeat) return WayTo(*door) - (IsBesideTheDriver(vehicle, seat) ? ForCompany : 0);
        return WayTo(*door) + (!vehicle.Driver() || door == own ? -ForTheWheel : ForPeace);
    });
    return best == near.end() ? nullptr : *best;
}

// Cars of the traffic have no doors: they are scenery, and each player sees his own. Nobody tries to get into a wreck.
std::optional<Vec3> PlayerInteraction::FindLockedCar() {
    constexpr float Height = 0.8f, ArmsLength = 0.9f;  // metres
    const Vec3 hand = Owner().Position() + Up * Height;
    const SceneObject* car = nullptr;
    Vec3 point = Zero;
    for (const Collider* each :
         OverlapSphere(hand, ArmsLength, {.Layers = Layers::MaskOf("Car"), .Triggers = false, .WorldOf = &Owner()})) {
        if (each->Owner().GetInParents<VehicleSync>() || each->Owner().GetInParents<ExplodedVehicle>()) continue;
        car = &each->Owner();
        point = each->NearestPoint(hand);
    }
    // Reports a car only if it is exactly where the last call found it, so traffic that drives
    // past shows nothing. The first call that finds a car usually has Zero to compare with and
    // returns nothing; the next one gives the point if the car stands.
    const Vec3 before = std::exchange(carWasAt_, car ? car->Position() : Zero);
    return car && before == carWasAt_ ? std::optional(point) : std::nullopt;
}

void PlayerInteraction::NoteSteps() {
    constexpr float Step = 0.1f;  // metres
    // The noted place moves only after a whole step, so small moves add up: of three moves of 0.04
    // m ahead, the third makes 0.12 and counts. Trembling on the spot doesn't restart the clock.
    if (Distance(Owner().Position(), standsAt_) < Step) return;
    standsAt_ = Owner().Position();
    standsSince_ = GetStage().Time.Now().Elapsed;
}

bool PlayerInteraction::StandsStill() const {
    constexpr double Moment = 0.2;  // s
    return GetStage().Time.Now().Elapsed > standsSince_ + Moment;
}

// Whoever stands beside the traffic and has a car in reach that he could take means that one, though it is farther away.
void PlayerInteraction::LookForDoor() {
    // Both are cleared before the early return, or a rider would keep the door he came in by. At
    // the end at most one of the two is set.
    door_ = nullptr;
    lockedCar_ = std::nullopt;
    if (IsInVehicle() || IsLying() || !Attention::IsFree()) return;
    door_ = FindDoor(Beside);
    if (!door_) lockedCar_ = FindLockedCar();
    // The wider search is made only beside a locked car. If it finds a door, that replaces the
    // locked car.
    if (lockedCar_) door_ = FindDoor(AllInReach);
    if (door_) lockedCar_ = std::nullopt;
}

void PlayerInteraction::Ask() {
    if (IsInVehicle() && MyVehicle() && MyVehicle()->IsDeadlyToLeave()) {
        constexpr float ToThinkAgain = 3;  // s
        const double now = GetStage().Time.Now().Elapsed;
        // The first press warns and notes the time, and another within 3 s goes through. Pressed
        // at 10 s, it warns and notes 13; a press at 12 s is not later than that and asks to
        // leave, while one at 20 s would warn again.
        if (now > std::exchange(warnedUntil_, now + ToThinkAgain)) {
            return WarningTextManager::Instance().ShowWarning("A jump from here is deadly. Land first, or press again.",
                                                              ToThinkAgain);
        }
    }
    if (IsInVehicle()) return Send<&PlayerInteraction::CmdRequestExiting>();
    if (door_) Send<&PlayerInteraction::CmdRequestEntering>(door_->vehicle.Get(), door_->SeatToAskFor());
}

void PlayerInteraction::CmdRequestEntering(VehicleSync* vehicle, int32_t seatID) {
    // The values come from the asking player, so the seat is checked against the list before
    // anything uses it as an index, and his state is checked again here.
    if (!vehicle || seatID < 0 || seatID >= std::ssize(vehicle->seats) || IsLying()) return;
    const auto isItsDoor = [vehicle](const Collider* each) {
        const VehicleEnter* door = each->Owner().Get<VehicleEnter>();
        return door && door->vehicle == vehicle;
    };
    const QueryFilter doors{.Layers = interactionColliderLayer, .WorldOf = &Owner()};
    if (std::ranges::any_of(OverlapSphere(Owner().Position(), Reach, doors), isItsDoor))
        vehicle->RequestEntering(seatID, *this);
}

void PlayerInteraction::CmdRequestExiting() {
    // The vehicle is taken from his own place, not from the request, so nobody can ask to leave
    // one that he isn't in.
    if (VehicleSync* vehicle = MyVehicle()) vehicle->RequestExiting(*this);
}

// Riding

void PlayerInteraction::Take(const Place& place) {
    // Taking the same place again does nothing, so animations and the camera don't restart. The
    // dead can lose a place but not get one.
    if (place == place_ || (place.State != Ride::None && IsDead())) return;
    const Place before = std::exchange(place_, place);
    // Runs on the step from no place to any, not between the states of a ride. From here on place_
    // is the new place, which Animate reads.
    if (before.State == Ride::None) Board();
    if (place.State == Ride::None) return Alight(before);
    Animate(before.State);
    // The camera goes to the vehicle once, on getting in. Who pulls out a driver keeps his own
    // camera until his state changes from PullingOut to one inside.
    const bool wasIn = before.State != Ride::None && before.State != Ride::PullingOut;
    if (!isLocalPlayer() || wasIn || place.State == Ride::PullingOut) return;
    if (PlayerCameras* cameras = Owner().Get<PlayerCameras>()) cameras->StickCameraToVehicle(place.Vehicle->Owner());
}

void PlayerInteraction::Board() {
    if (Situation* now = Owner().Get<Situation>()) now->inCar = true;
    if (MotionAnimator* motion = Owner().Get<MotionAnimator>()) motion->isCarried = true;
    if (ThirdPersonController* controller = Owner().Get<ThirdPersonController>()) controller->BlockPlayer(true, true);
    Switch<WalkingCapsule>(Owner(), false);
    Switch<NavMeshObstacle>(Owner(), false);
    // OnFrame places a rider by his seat for every player object, and a position from the network
    // would compete with that.
    Switch<NetworkTransform>(Owner(), false);
}

bool PlayerInteraction::HasJustLeft(const VehicleSync* vehicle) const {
    constexpr double Just = 2;  // s
    // Null is ruled out first, since left_ is itself null if the vehicle was gone when he left.
    return vehicle && left_ == vehicle && GetStage().Time.Now().Elapsed < leftAt_ + Just;
}

void PlayerInteraction::Alight(const Place& before) {
    left_ = before.Vehicle;
    leftAt_ = GetStage().Time.Now().Elapsed;
    if (before.Vehicle) {
        const Exit exit = FindExit(before);
        // He is moved before the capsule and the network transform come back on, so that they
        // start at the exit and not inside the vehicle. If the vehicle is gone, he stays where he
        // is.
        Owner().SetPositionAndRotation(exit.Position, AngleAxis(exit.Yaw, Up));
    }
    if (Situation* now = Owner().Get<Situation>()) now->inCar = false;
    if (MotionAnimator* motion = Owner().Get<MotionAnimator>()) motion->isCarried = false;
    if (ThirdPersonController* controller = Owner().Get<ThirdPersonController>()) controller->BlockPlayer(false, false);
    // The dead don't get their capsule back.
    Switch<WalkingCapsule>(Owner(), !IsDead());
    Switch<NavMeshObstacle>(Owner(), true);
    Switch<NetworkTransform>(Owner(), true);
    if (Animator* animator = Owner().Get<Animator>()) animator->Play("Idle Walk Run Blend", {.Fade = 0.2f});
    constexpr int32_t OverTheStreet = 1;
    const bool falls = before.State == Ride::Jumping || before.State == Ride::BailingOut;
    const int32_t fall = before.State == Ride::BailingOut && before.Vehicle ? before.Vehicle->fallType : OverTheStreet;
    // Null unless he jumped or bailed out of a vehicle that still exists, so both calls below are
    // skipped after an ordinary exit. On a host, which is server and local player at once,
    // ExpectFall comes before the fall.
    Health* health = falls && before.Vehicle ? Owner().Get<Health>() : nullptr;
    if (health && isServer()) health->ExpectFall(fall, Vehicle::VelocityOf(before.Vehicle->Owner()));
    if (!isLocalPlayer()) return;
    if (PlayerCameras* cameras = Owner().Get<PlayerCameras>()) cameras->StickCameraToPlayer();
    if (health) health->FallFromVehicle(fall);
}

// Where it lies, or else the first side of the vehicle that it can get to, beginning with its own. Between walls it is an end
// of the vehicle, or its roof.
PlayerInteraction::Exit PlayerInteraction::FindExit(const Place& before) const {
    constexpr float FromBumper = 0.6f, Highest = 4;  // metres
    const VehicleSync& vehicle = *before.Vehicle;
    const Seat& own = vehicle.seats.at(before.SeatID);
    // The order is the preference. Points that a seat lacks are null here and dropped below. The
    // vehicle must exist and the seat be valid, as at() throws otherwise.
    std::vector<Ref<SceneObject>> points{before.State == Ride::PulledOut ? own.getKickedOutPoint : nullptr, own.EnterPoint};
    for (const Seat& seat : vehicle.seats) points.push_back(seat.EnterPoint);
    std::vector<Exit> exits;
    for (const Ref<SceneObject>& point : points)
        if (point) exits.push_back({point->Position(), point->EulerAngles().y});
    const SceneObject& body = vehicle.Owner();
    const float yaw = body.EulerAngles().y;
    if (const BoxCollider* hull = body.Get<BoxCollider>()) {
        for (const float end : {-1.0f, 1.0f}) {
            // With a hull 4 m long and its centre at 0.2, these are 0.2 - 2.6 = -2.4 and 0.2 + 2.6
            // = 2.8. Only the yaw turns them, so a tilted vehicle doesn't put them into the ground
            // or the air.
            const float along = hull->Center().z + end * (hull->Size().z / 2 + FromBumper);
            exits.push_back({body.Position() + AngleAxis(yaw, Up) * Forward * along, yaw});
        }
    }
    // Rather beside others than into them, but nobody is shut in by people.
    for (const uint32_t layers : {Layers::All, ~Layers::MaskOf("Player")}) {
        // All exits are tried against everything before people are ignored, so a free far side
        // wins over his own door with somebody before it.
        const auto found =
            std::ranges::find_if(exits, [&](const Exit& exit) { return IsFreeExit(before, exit.Position, layers); });
        if (found != exits.end()) return *found;
    }
    // Looks down from 4 m above for the top of the body. If the ray meets nothing, he is put 2 m
    // above the vehicle's position.
    const std::optional<Hit> roof = CastRay(body.Position() + Up * Highest, -Up, Highest,
                                            {.Layers = 1u << body.Layer(), .Triggers = false, .WorldOf = &body});
    return {roof ? roof->Point : body.Position() + Up * Highest / 2.0f, yaw};
}

// Nothing stands there, nor between there and the seat: behind a wall there is room, too.
bool PlayerInteraction::IsFreeExit(const Place& before, const Vec3& position, uint32_t layers) const {
    constexpr float Middle = 0.95f, Radius = 0.3f;  // metres
    const QueryFilter obstacles{.Layers = layers, .Triggers = false, .WorldOf = &Owner()};
    // The sphere spans 0.65 to 1.25 m above the exit, so the ground and kerbs don't count as
    // obstacles.
    if (SphereTouches(position + Up * Middle, Radius, obstacles)) return false;
    const SceneObject& vehicle = before.Vehicle->Owner();
    const Ref<SceneObject>& seat = before.Vehicle->seats.at(before.SeatID).SeatPoint;
    const Vec3 from = (seat ? seat->Position() : vehicle.Position()) + Up * Middle, way = position + Up * Middle - from;
    // All hits are needed, as the way out begins within the vehicle: its own parts are passed
    // over, and anything else blocks the exit.
    return std::ranges::all_of(CastRayAll(from, way, Length(way), obstacles),
                               [&](const Hit& hit) { return hit.Object == &vehicle || hit.Object->IsBelow(vehicle); });
}

bool PlayerInteraction::RidesWithLocalPlayer() const {
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    const auto* person = player ? player->Owner().Get<PlayerInteraction>() : nullptr;
    // Also true of the local player himself while he rides.
    return person && person->IsInVehicle() && person->MyVehicle() == MyVehicle();
}

void PlayerInteraction::Animate(Ride before) const {
    Animator* animator = Owner().Get<Animator>();
    if (!animator) return;
    const Seat& seat = place_.Vehicle->seats.at(place_.SeatID);
    const auto play = [&](const std::string& state) { animator->Play(state, {.NormalizedTime = 0, .Fade = 0.1f}); };
    const std::string entering = fmt::format("EnterVehicle{}", place_.IsForced ? seat.AnimShortenedID : seat.AnimID);
    switch (place_.State) {
        case Ride::Entering:
            return play(entering);
        case Ride::Seated:
            // After Entering, the animation is already running and would jump back to its start.
            return before == Ride::Entering ? void() : play(entering);  // for who comes later
        case Ride::Leaving:
        case Ride::Jumping:
        case Ride::BailingOut:
            return play(fmt::format("ExitVehicle{}", seat.AnimID));
        case Ride::PulledOut:
            return play("GetKickedOut");
        case Ride::PullingOut:
            return play("KickOut");
        default:
            break;
    }
}

const SceneObject* PlayerInteraction::Point() const {
    const Seat& seat = place_.Vehicle->seats.at(place_.SeatID);
    const Ref<SceneObject>& own = place_.State == Ride::PulledOut    ? seat.getKickedOutPoint
                                  : place_.State == Ride::PullingOut ? seat.kickOutPoint
                                                                     : seat.SeatPoint;
    // Without either point the result is null, and OnFrame then leaves him where he is.
    return own ? own.Get() : seat.EnterPoint.Get();
}

void PlayerInteraction::LookRound() const {
    const Vehicle* vehicle = place_.Vehicle->Owner().Get<Vehicle>();
    PlayerCameras* cameras = Owner().Get<PlayerCameras>();
    const Vehicle::View view = vehicle ? vehicle->ViewByHand() : Vehicle::View::LooksRound;
    // The camera is left alone where the view steers the vehicle. One without a Vehicle component
    // counts as LooksRound.
    if (cameras && view != Vehicle::View::Steers)
        cameras->LookRoundFromVehicle(/*comesBack=*/view == Vehicle::View::LooksRound);
}

void PlayerInteraction::OnFrame() {
    if (isLocalPlayer()) {
        // Before LookForDoor, which asks StandsStill about the step noted here.
        NoteSteps();
        LookForDoor();
        Situation* now = Owner().Get<Situation>();
        if (now && IsInVehicle()) now->Reach(Usable::Vehicle);
        else if (now && door_) now->Reach(Usable::Vehicle, SideOf(*door_->vehicle));
        // Comes after Reach, so that this frame's offer is known when he is asked what he wants to
        // use.
        if (now && now->WantsToUse(Usable::Vehicle) && !IsDead()) Ask();
    }
    // The name of somebody in the same car would float before the street.
    if (LabelsInSight* labels = Owner().Get<LabelsInSight>()) labels->areWanted = !RidesWithLocalPlayer();
    if (!IsInVehicle()) return;
    // The place is dropped if the vehicle is gone or no longer counts him in. The return matters:
    // LookRound and Point use the vehicle without checking it.
    if (!place_.Vehicle || !place_.Vehicle->Knows(*this)) return Take({});
    if (isLocalPlayer()) LookRound();
    if (const SceneObject* point = Point()) Owner().SetPositionAndRotation(point->Position(), point->Rotation());
}

}  // namespace game
