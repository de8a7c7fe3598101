#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"
#include "game/generator/Drivable.h"

#include <vector>

namespace engine {
class AudioClip;
}

namespace game {

class NetPlayer;
class PlayerInteraction;

// What somebody in a seat, or beside it, is doing. Whoever jumps tumbles over the street, and whoever bails out is in the air.
enum class Ride : uint8_t { None, Entering, Seated, Leaving, Jumping, PulledOut, PullingOut, BailingOut };

// A seat, as content describes it. Its people stand on the points, and so do those who come and go.
struct Seat {
    bool DriverSeat = false;
    Ref<SceneObject> SeatPoint, EnterPoint;            // on the vehicle's floor; on the ground beside the door
    Ref<SceneObject> getKickedOutPoint, kickOutPoint;  // for who is pulled out, and who does that; none: the EnterPoint
    int32_t AnimID = 0, AnimShortenedID = 0;           // the ends of the names of its animator states
    Ref<SceneObject> Door;
    Vec3 DoorOpened{0, 0, 0}, DoorClosed{0, 0, 0};  // degrees
};

// Who has a seat. All peers know it, latecomers too.
struct Occupant {
    NetRef<PlayerInteraction> Player, Puller;
    Ride State = Ride::None;
    bool IsForced = false;  // it enters after it has pulled somebody out

    friend bool operator==(const Occupant&, const Occupant&) = default;
};

// The seats of a vehicle, which the server gives and takes. Everybody else shows what it says: who sits where, and the doors.
// The driver's machine moves the vehicle, and the empty ones in its way.
//
//     vehicle.RequestEntering(0, bot);   // on the server; a player's client asks by PlayerInteraction
//     vehicle.OnBotOut.Add(this, [this](PlayerInteraction&) { StopDriving(); });
class VehicleSync final : public NetworkComponent, public Drivable {
public:
    std::string VehicleName = "Car";
    float EnterAnimationDuration = 1, EnterAnimationShortenedDuration = 0.5f, KickOutAnimationDuration = 4.9f;  // s
    int32_t fallType = 1;  // of who leaves it high above the ground: see Health::FallFromVehicle
    std::vector<Seat> seats;
    Ref<AudioClip> openDoorSound, closeDoorSound;

    SyncVar<std::string> DriverUsername;  // while he sits; empty without one, and for a bot
    SyncVar<std::vector<Occupant>> Occupants;

    // On the server, about whoever has no account. It drives from the first to the second.
    Event<PlayerInteraction&> OnBotIn, OnBotOut;

    PlayerInteraction* Driver() const;  // who sits at the controls; null while he comes or goes
    bool IsWheelFree() const override;
    std::vector<PlayerInteraction*> People() const;                  // in all seats
    int32_t GetSeatIDPlayer(const PlayerInteraction& player) const;  // -1: none
    bool Knows(const PlayerInteraction& player) const;               // it has a seat, or pulls somebody out of one
    bool IsWreck() const;
    bool CanBeEntered(int32_t seatID) const;  // the seat is free, or its driver can be pulled out
    Ride WayOut() const;                      // of who would get out now: Leaving, Jumping or BailingOut
    bool IsDeadlyToLeave() const;
    const NetPlayer* LastDriver() const { return lastDriver_.Get(); }  // on the server; null after a bot

    // On the server. Requests that can't be met change nothing.
    void RequestEntering(int32_t seatID, PlayerInteraction& player);
    void RequestExiting(PlayerInteraction& player);
    void Free(const PlayerInteraction& player);  // at once: it is dead or gone
    void LetServerMove() { LetMove(nullptr); }

    void OnStartServer() override;
    void OnFrame() override;

private:
    void Begin(int32_t seatID, const Occupant& occupant);
    void End(int32_t seatID, bool isGone = false);
    void Set(int32_t seatID, const Occupant& occupant);
    void StopDriving(int32_t seatID);
    void GiveTo(PlayerInteraction& driver);
    void LetMove(PlayerInteraction* person);
    void LetNearestDriverMove();
    float SecondsOf(const Occupant& occupant) const;
    void ShowSeats();
    void ShowDoor(const Seat& seat, const Occupant& now);

    std::vector<double> ends_;  // on the server: of what each occupant is doing
    Ref<NetPlayer> mover_;      // the same: whose machine moves it; none: the server
    Ref<NetPlayer> lastDriver_;
    double nextLook_ = 0;
    std::vector<Ride> shown_;  // of each seat
};

}  // namespace game
