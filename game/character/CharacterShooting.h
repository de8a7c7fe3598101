#pragma once

#include "engine/relay/RoomView.h"
#include "game/character/CharacterWeapon.h"

#include <functional>
#include <map>
#include <string>
#include <vector>

namespace engine {
class Collider;
struct Hit;
}  // namespace engine

namespace game {

class Aim;
class CharacterLocomotion;
class DamageTarget;
class InputHandler;
class TrajectoryObject;

// What the shooter's peer tells of a hit.
struct HitReport {
    int32_t Weapon = 0;      // its number in the character's item collection
    int32_t TargetView = 0;  // of the DamageTarget's object
    int32_t Collider = 0;    // its number among those on that object and below
    Vec3 Point{0, 0, 0};     // from that object's place: whoever runs is elsewhere on each screen
};

// Aims and fires what a character of a room holds: a CharacterWeapon of the first group of its item sets.
//
// The player's own peer finds what a shot hits, so that the player hits what it sees. Every peer repeats the use, and so knows
// how many rounds are left. The master client, which alone changes health, hears of the hit. All drop what can't be: a shot of
// a dead player, a shot too early or too many, a weapon that the character doesn't have, a hit without a shot.
class CharacterShooting final : public Component, public RoomStream {
public:
    std::function<bool()> answersByNumber;  // if so, no number key draws a weapon into empty hands

    CharacterWeapon* Held() const;  // null without one
    int Rounds() const;             // in the magazine of the weapon in hand
    int SpareRounds() const;        // besides
    bool IsReloading() const;
    std::string NumberKeys() const;       // that draw its weapons, like "1 2 3"
    int Shots() const { return shots_; }  // that this peer's player has fired since he came
    int Hits() const { return hits_; }    // of those, the ones that struck somebody or something that can be harmed

    // Calls of the character's owner. `shot` counts its shots.
    void Fire(int32_t weapon, int32_t shot, const Vec3& target, const RoomMessage& message);
    void Reload(int32_t weapon, const RoomMessage& message);
    void GoOff(int32_t shot, const Vec3& place, const RoomMessage& message);  // the projectile of a shot
    void ReportHit(const HitReport& hit, const RoomMessage& message);         // to the master client
    // From the master client, which has counted the hit: the others see, hear and feel it.
    void ShowHit(const HitReport& hit, const RoomMessage& message);

    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnCreate() override;
    void OnFrame() override;

private:
    struct Flight {
        int32_t Shot = 0;
        Ref<CharacterWeapon> Weapon;
        Ref<TrajectoryObject> Projectile;
        Vec3 From{0, 0, 0};
    };

    bool IsFromOwner(const RoomMessage& message) const;
    CharacterWeapon* WeaponOf(int32_t number) const;
    int32_t NumberOf(const CharacterItem& item) const;
    int RoundsOf(const CharacterWeapon& weapon) const;  // in its magazine
    void FinishReload(double now);
    void TakeLoadout();

    // The player's own peer.
    void ChooseByKeys();
    void PullTrigger();
    void Shoot(CharacterWeapon& weapon);
    void Strike(const CharacterWeapon& weapon, const Hit& hit);
    void CountHit();

    void Harm(const HitReport& hit);
    void Harm(const CharacterWeapon& weapon, DamageTarget& target, Collider* collider, const Vec3& point);
    void ShowShot(CharacterWeapon& weapon, int32_t shot, const Vec3& target);
    void LetFly(CharacterWeapon& weapon, int32_t shot, const Vec3& target);

    Ref<RoomView> view_;
    Ref<Aim> aim_;
    Ref<CharacterLocomotion> character_;
    Ref<CharacterInventory> inventory_;
    Ref<ItemSetManager> items_;
    Ref<InputHandler> input_;

    // Times are the service's, as the owner has them. So all peers judge a shot alike.
    std::map<const CharacterWeapon*, int> used_;  // rounds that are gone from the magazine
    double nextUse_ = 0;
    Ref<CharacterWeapon> reloading_;
    double reloadedAt_ = 0;
    Ref<CharacterWeapon> fired_;  // the last shot, until it has hit something
    std::vector<Flight> flights_;
    bool hasFired_ = false;        // since it got its loadout
    Ref<CharacterWeapon> chosen_;  // that its player held last, of the loadout with this number
    int chosenFrom_ = 0;

    int32_t shots_ = 0, hits_ = 0;
    double readyAt_ = 0, aimsUntil_ = 0;
    bool isAiming_ = false;  // a copy, as its owner says
};

}  // namespace game
