#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/property/PlaceableSO.h"

namespace game {

// Something that a player has built. Every peer makes it from its definition.
class PlaceableObject final : public NetworkComponent {
public:
    SyncVar<int32_t> ownerId;  // the account
    SyncVar<std::string> placeableSOUniqueName;
    Ref<PlaceableSO> placeableSO;  // from its start on; none for an unknown name

    // These say where the next floor or wall fits: a trigger lies at each such place. Only the peer of its owner has them,
    // since nobody else can build there.
    struct Snap {
        PlaceableSO::Type Fits;
        Vec3 Position;  // seen from the placed object
        Quat Rotation = Identity;
    };
    static std::vector<Snap> SnapsOf(PlaceableSO::Type type);

    bool StandsAt(const Vec3& place) const;  // its middle
    void MoveTo(const Vec3& position, const Quat& rotation);
    void OnStart() override;
    void OnEnable() override { JoinFlights(/*stands=*/true); }
    void OnDisable() override { JoinFlights(/*stands=*/false); }

private:
    void JoinFlights(bool stands) const;
    void CreateTrigger(const Snap& snap);
};

}  // namespace game
