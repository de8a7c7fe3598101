#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

class VehicleEnter;

// A character's side of getting into vehicles and out of them. The local player asks for the door beside him.
class PlayerInteraction final : public NetworkComponent {
public:
    static constexpr float Reach = 3.5f;  // metres from a door of the vehicle

    uint32_t interactionColliderLayer = 513;  // Default and VehicleDoor

    VehicleSync* MyVehicle() const { return place_.Vehicle.Get(); }  // that it is in, or pulls somebody out of
    bool IsInVehicle() const { return place_.State != Ride::None; }
    Ride State() const { return place_.State; }
    bool HasJustLeft(const VehicleSync* vehicle) const;       // so it can't run him over
    const VehicleEnter* Door() const { return door_.Get(); }  // that the local player would open now
    // If there is none, the nearest point of a car of the traffic that stands beside him.
    const std::optional<Vec3>& LockedCar() const { return lockedCar_; }

    void CmdRequestEntering(VehicleSync* vehicle, int32_t seatID);
    void CmdRequestExiting();

    // For its vehicle, on every peer.
    struct Place {
        Ref<VehicleSync> Vehicle;
        int32_t SeatID = 0;
        Ride State = Ride::None;
        bool IsForced = false;

        friend bool operator==(const Place&, const Place&) = default;
    };
    void Take(const Place& place);

    void OnStart() override;
    void OnFrame() override;

private:
    void LookForDoor();
    const VehicleEnter* FindDoor(float around) const;
    const VehicleEnter* FindDoorOf(const VehicleSync& vehicle) const;
    std::vector<const VehicleEnter*> DoorsWithin(float reach, const VehicleSync* vehicle = nullptr) const;
    float WayTo(const VehicleEnter& door) const;
    Vec3 Hand() const;
    Vec3 SideOf(const VehicleSync& vehicle) const;
    std::optional<Vec3> FindLockedCar();
    void NoteSteps();
    bool StandsStill() const;
    void Ask();
    void Board();
    void Alight(const Place& before);
    void Animate(Ride before) const;
    struct Exit {
        Vec3 Position;
        float Yaw;  // degrees
    };
    Exit FindExit(const Place& before) const;
    bool IsFreeExit(const Place& before, const Vec3& position, uint32_t layers) const;
    const SceneObject* Point() const;
    bool IsDead() const;
    bool IsLying() const;  // dead, or after a jump out of a fast car
    bool RidesWithLocalPlayer() const;
    void LookRound() const;

    Place place_;
    Ref<VehicleSync> left_;
    double leftAt_ = 0;        // s
    double warnedUntil_ = -1;  // s: a second press leaves an aeroplane in the air
    Vec3 standsAt_{0, 0, 0};
    double standsSince_ = 0;  // s
    Ref<const VehicleEnter> door_;
    std::optional<Vec3> lockedCar_;
    Vec3 carWasAt_{0, 0, 0};  // of the traffic, in the last frame
};

}  // namespace game
