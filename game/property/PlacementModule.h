#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/property/LandRegister.h"
#include "game/world/Accounts.h"

namespace engine {
class Collider;
}

namespace game {

class PlaceableObject;
class PlaceableSO;
class PropertyArea;

// Who builds. The server checks the player's funds, that the place is free and on his own ground, and that what he moves or
// sells is his. What it refuses has no effect and no answer.
class PlacementModule final : public NetworkComponent, public AccountPart {
public:
    Ref<SceneObject> placeableObjectPrefab;  // with a PlaceableObject
    Ref<SceneObject> buildSystemPrefab;      // with a BSystem, for the local player
    Ref<PropertyArea> propertyArea;          // on the server and for the local player; none while all ground is taken
    SyncVar<bool> isFull;                    // he has built all that his ground may hold

    void CmdPlace(const std::string& placeableSOUniqueName, const Vec3& position, const Quat& rotation);
    void CmdEdit(uint32_t id, const Vec3& newPosition, const Quat& newRotation);
    void CmdEditDelete(uint32_t id);
    void RpcEditUpdate(uint32_t id, const Vec3& newPosition, const Quat& newRotation);
    void TargetAreaId(int32_t id);

    void Restore(const Account& account) override { ownsProperty_ = account.OwnsProperty; }
    void Save(Account& account) const override;
    bool HasThingsOfInstance() const override;

    // On the server and for the local player. What an honest client's preview shows is what the server allows.
    struct Room {
        const Collider* InTheWay = nullptr;
        std::vector<const PlaceableObject*> Replaced;  // his own, which will be sold
        int32_t Refund() const;                        // for these
    };
    Room RoomFor(const PlaceableSO& kind, const Vec3& position, const Quat& rotation, const SceneObject* moved = nullptr) const;
    // His stairs one storey below that place, if stairs are to be built there: the next flight leads back above them.
    const PlaceableObject* FlightBelow(const PlaceableSO& kind, const Vec3& position) const;
    std::vector<const PlaceableObject*> CarriedBy(const PlaceableObject& building) const;  // would hang in the air without it

    void OnStartLocalPlayer() override;
    void OnStart() override;

private:
    LandRegister::World& Register() const;  // of this player's instance
    LandRegister::House& OwnHouse() const;
    void OpenGrounds() const;
    Routine FindArea();
    PropertyArea* FreeArea() const;
    PropertyArea* TakeFromAbsent() const;
    void LeaveArea();
    void PutUp(int32_t owner, LandRegister::House& house, const PropertyArea& area) const;
    void PutUp(int32_t owner, LandRegister::Thing& thing, const PropertyArea& area) const;
    LandRegister::Thing* FindOwn(uint32_t id) const;
    bool GivesWayTo(const PlaceableSO& kind, const Vec3& position, const PlaceableObject& building) const;
    void Sell(uint32_t id);

    bool ownsProperty_ = false;
};

}  // namespace game
