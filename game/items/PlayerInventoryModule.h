#pragma once

#include "game/combat/ShotsAhead.h"
#include "game/items/Inventory.h"
#include "game/world/Accounts.h"

#include <map>
#include <optional>

namespace engine {
class AudioSource;
}

namespace game {

class WeaponManager;

struct FirstThing {
    Ref<ItemSO> item;
    int32_t amount = 1;
};

// What a player carries, and the only way to use, move and drop it. The first four slots hold the weapon in his hands, its
// rounds, his clothes and his pet.
class PlayerInventoryModule final : public Inventory, public AccountPart {
public:
    static constexpr int32_t WeaponSlot = 0, AmmoSlot = 1, OutfitSlot = 2, CompanionSlot = 3;
    static constexpr int32_t SlotCount = 67;

    Ref<SceneObject> bulletPrefab, rocketPrefab;
    Ref<AudioSource> audioSource;
    std::vector<FirstThing> firstThings;  // of a new player

    // Of all kinds of things with a tag, by the hash of that. What a client sets is its own guess.
    void SetCooldown(int32_t tagHash, float seconds);
    float GetCooldown(int32_t tagHash) const;  // s

    // Of the local player, who asks the server for it.
    // What one slot holds goes to another one: onto a stack of the same, or else in exchange. Half of a stack can go alone.
    void Move(int32_t from, int32_t to, bool isHalf = false);
    // Food is eaten. Whatever a special slot is made for goes there.
    void UseOrWear(int32_t slotIndex);
    void TakeInHand(int32_t slotIndex);  // a weapon, with its rounds

    void LoadInventory();  // empty slots
    void Restore(const Account& account) override;
    void Save(Account& account) const override;

    // On the server. With `remove` the stack is gone for good, and never lies anywhere: a hand could be quicker than its end.
    void DropItemAndClearSlot(int32_t slotIndex, bool remove);
    void DropItem(const Item& item, int32_t amount);
    ItemSlot TakeRemoved() { return std::exchange(removed_, {}); }  // what went for good last, once

    void CmdInventoryMerge(int32_t from, int32_t to);
    void CmdInventorySplit(int32_t from, int32_t to);
    void CmdSwapInventoryInventory(int32_t from, int32_t to);
    void CmdDropItem(int32_t index) { CmdDropAndRemoveItem(index, /*remove=*/false); }
    void CmdDropAndRemoveItem(int32_t index, bool remove);
    void CmdUseItem(int32_t slotIndex);
    void RpcOnItemUsed(const Item& item);

    // Shots (Shots.cpp). The client fires at once, and sends the use and the shot together. The server lets the shot fly if it
    // has approved the use.
    void CmdAim();
    void CmdShootBullet(const Vec3& position, const Quat& rotation, const Vec3& cartridgeEjectPosition,
                        const Quat& cartridgeEjectRotation, const Vec3& bulletVector, float speed);
    void CmdShootRocket(const Vec3& position, const Quat& rotation, const Vec3& bulletVector, float speed);
    void RpcBulletFired(NetworkBullet* bullet, const Vec3& bulletVector, float speed);
    void RpcRocketFired(NetworkRocket* rocket, const Vec3& bulletVector, float speed);
    bool MayShoot() const;                        // neither dead nor seated
    void ApproveShot();                           // on the server: of the weapon in hand
    void HearOfShot(const WeaponItemSO& weapon);  // on clients

    void OnFrame() override;

private:
    friend void DescribeNetwork(engine::NetworkList<PlayerInventoryModule>&);
    double EndOfCooldown(int32_t tagHash) const;
    void TakeFirstThings();
    std::optional<int32_t> FindRounds(const WeaponItemSO& weapon) const;  // besides those in their slot
    int CountFurtherRounds(const WeaponItemSO& weapon) const;
    bool IsMove(int32_t from, int32_t to) const;
    void Age();

    void ShowWeapon();
    void PullTrigger();
    void TakeRounds(const WeaponItemSO& weapon);
    void Shoot(const WeaponItemSO& weapon);
    void ShowShot(const WeaponItemSO& weapon);
    Projectile* LetFly(const SceneObject* prefab, const Vec3& position, const Vec3& bulletVector, float speed);
    void Follow(Projectile& spawned, const Vec3& bulletVector, float speed);

    SyncDictionary<int32_t, double> itemCooldowns_;  // when they end, on the server's clock
    std::map<int32_t, double> localCooldowns_;       // the same of those that are not sent
    double lastAgeing_ = 0;
    Ref<WeaponManager> approvedShot_;  // of the server, until a shot spends it
    ItemSlot removed_;                 // the same, until somebody pays for it

    // Of the local player
    bool wasAiming_ = false;
    double nextShot_ = 0;
    int unconfirmed_ = 0;  // shots that the slots don't show yet
    double roundsAskedFor_ = -1000;
    ShotsAhead inFlight_;
};

}  // namespace game
