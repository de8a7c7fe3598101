#pragma once

#include "engine/net/NetworkPlace.h"
#include "game/world/CustomNetManager.h"

#include <map>

namespace game {

class Instance;
class PlaceableObject;

// What the players of a server have built, in worlds that are open and in those that are not. It is kept in a file.
//
// No crash pays a builder twice: what he has bought comes into the file after the payment is kept, and what he has sold leaves
// it before his account gets the money.
class LandRegister {
public:
    static constexpr const char* FileName = "world/buildings.jsonl";  // a line for each world
    static constexpr size_t MostThings = 500;                         // in a house

    enum class Payment : uint8_t { IsOpen, IsOnItsWay, IsKept };
    struct Thing {
        std::string Kind;        // the uniqueName of a PlaceableSO
        Vec3 Position{0, 0, 0};  // seen from its plot, as the turn, in degrees
        float Turn = 0;
        Payment Paid = Payment::IsOpen;
        Ref<PlaceableObject> Standing;  // while its world is open
    };
    struct House {
        std::optional<int32_t> Plot;  // its number. None: somebody else needed the ground, and the owner gets another
        double SeenAt = 0;            // when its owner was there last, s since 1970
        std::vector<Thing> Things;
    };
    struct World {
        std::map<int32_t, House> Houses;  // by the account of the owner
        Ref<NetworkPlace> Place;          // while it is open
        bool HasChanged = false;          // whoever changes it says so
        std::string Line;                 // in the file
    };

    static LandRegister& Current();  // of the peer, which is a server
    LandRegister();

    // Not in a game that a player hosts for friends: its accounts end with it, and so do its houses.
    static bool IsKept();
    World& Of(const Instance& instance);
    std::vector<HouseInfo> Houses();  // of the accounts that the server has now, in all worlds
    // The owner's account is about to be saved.
    void BeforeSaving(World& world, int32_t owner);
    void NoteSale(World& world);

private:
    struct Key {
        std::string Accounts, World;
        auto operator<=>(const Key&) const = default;
    };
    void ReadOnce();
    bool Take(std::string_view line);
    void NoticePayments();
    void DropOldest();
    void Write();
    static std::string LineOf(const Key& key, const World& world);

    std::map<Key, World> worlds_;
    bool hasRead_ = false, hasSold_ = false, owesWrite_ = false;
};

}  // namespace game
