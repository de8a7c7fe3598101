#pragma once

#include "engine/net/Endpoints.h"
#include "engine/scene/Component.h"
#include "game/online/MasterServer.h"
#include "game/online/Packets.h"
#include "game/world/Accounts.h"

#include <list>
#include <map>

namespace game {

// A game server's line to the master server: it reports the worlds, asks for accounts, and sends back what players have. What
// isn't confirmed is kept and sent again, so the master server may go and come back.
class MasterLink final : public Component {
public:
    struct Options {
        ServerAddress Master;
        std::string Key;  // of game servers
    };
    static inline PerPeer<std::optional<Options>> Wanted;  // none: this server has accounts of its own

    void OnCreate() override;
    void OnFrame() override;
    // When the server has stopped: waits until all is kept, or the master server doesn't answer for two seconds.
    void Settle();

    // For the authenticator
    void Find(const std::string& token, AccountSource::Answer answer);
    void Save(const Account& account);
    bool IsKept() const;  // all that was saved
    const std::string& AccountsName() const { return accountsName_; }

private:
    struct Guest {
        std::string Token;
        Account Latest;
        bool OwesAccount = false, OwesSlots = false;
        size_t BytesUnderWay = 0;
        int SavesUnderWay = 0;
        bool HasLeft = false;

        bool IsKept() const { return !OwesAccount && SavesUnderWay == 0; }
    };
    struct Search {
        std::string Token;
        AccountSource::Answer Answer;
        double Since = 0;
        bool IsSent = false;
        std::optional<AccountDataResponsePacket> Found;  // its slots are still to come
    };

    void Return(NetworkConnection& master);
    void ExplainEnd(const std::string& reason, double seconds);
    void TakeAccount(const AccountDataResponsePacket& packet);
    void TakeSlots(const InventoryPacket& packet);
    void TakeConfirmation(int32_t account);
    void TakeRefusal(int32_t account);
    void SendAway(const std::string& token);
    void NoticeLeavers();
    bool OwesForLeavers() const;
    void SendOwed();
    void ReportWorlds();
    void TellWorlds(const std::vector<InstanceInfo>& worlds);
    void Exchange();

    MessageClient line_;
    std::optional<double> reachedAt_;
    std::string whyGone_, accountsName_;
    PacketHandlers handlers_;
    std::map<int32_t, Guest> guests_;  // who plays here, or has left and is not settled
    std::list<Search> searches_;
    std::optional<std::map<std::string, size_t>> reported_;  // players in each world; none on a new line
    std::vector<HouseInfo> toldHouses_;                      // on this line
    bool owesAllHouses_ = false;
    double nextReport_ = 0, nextTry_ = 0, nextSave_ = 0;
};

}  // namespace game
