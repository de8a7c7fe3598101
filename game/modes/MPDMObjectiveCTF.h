#pragma once

#include "game/match/RoundGoal.h"
#include "game/modes/MPDMObjectiveBase.h"

namespace game {

class MPRigidbody;

// A flag that belongs to nobody until somebody picks it up. It is captured in a zone of the carrier's team, and falls when the
// carrier dies. An MPRigidbody beside it leads the copies of a loose flag.
class MPDMObjectiveCTF final : public MPDMObjectiveBase, public RoundGoal {
public:
    int capturesToWin = 3;               // of one team, with any flag, which ends the round
    bool respawnOnCarrierDeath = false;  // a dropped flag returns to its place
    Ref<Collider> pickupCollider;        // a trigger; none: the first collider of its object
    Ref<Collider> bonusCollider;         // a trigger that is on while it is carried

    MPDMObjectiveCTF() { gameType = "CTF", useDefendingTeamColor = true; }

    bool IsCarried() const { return flag_.Carrier != 0; }
    int32_t Carrier() const { return flag_.Carrier; }  // the player's number, or 0
    int Captures(int team) const;                      // of this flag
    int WinningTeam() const override;                  // by all flags of the map, as the next one
    int CountOf(int team) const override;
    std::string StandingOf(int team) const override;
    const char* Counted() const override { return "flags"; }

    void Pickup(const MPPlayer& player);  // by its own peer, which asks the master client ...
    void CaptureFlag();                   // ... and so does that of the carrier

    // Asked of the master client, and then told by it.
    void PickUpFlagRPC(int32_t playerId, const RoomMessage& message);
    void CaptureFlagRPC(const RoomMessage& message);
    void DropRPC(int32_t killerId, const RoomMessage& message);  // only told. 0: nobody has killed the carrier

    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnFrame() override;
    void OnLateFrame() override;

private:
    struct Flag {
        int32_t Carrier = 0;
        int32_t Team = 0;               // of the carrier, or of the last one
        std::vector<int32_t> Captures;  // by team
    };
    void OnSetUp() override;
    void FullReset() override;

    bool MayPickUp(const MPPlayer& player) const;
    void Drop(int32_t killerId);
    void SetCarrier(int32_t playerId);
    void Fall();

    Flag flag_;
    Ref<MPRigidbody> copy_;
};

}  // namespace game
