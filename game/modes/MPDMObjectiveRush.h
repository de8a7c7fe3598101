#pragma once

#include "game/character/Damage.h"
#include "game/match/PulsingEffects.h"
#include "game/match/RoundGoal.h"
#include "game/modes/MPDMObjectiveBase.h"

namespace engine {
class AudioClip;
class AudioSource;
}  // namespace engine

namespace game {

// What attackers destroy: by weapons, or by a charge that defenders may disarm. Targets come in sets, one after the other. With
// the last set the round ends. Its objective object, which stands there only while it is its turn, lies below its own. That one
// hears "OnAlarm" (bool) when a charge is armed, and when it is gone.
//
// In the scene, `defendingTeamNumber` names the side that guards it.
class MPDMObjectiveRush final : public MPDMObjectiveBase, public DamageTarget, public RoundGoal {
public:
    bool isPartOfFirstSet = false;
    bool invincible = false;  // against weapons
    float maxHealth = 100;
    bool allowFriendlyDamage = true;                                    // defenders can harm it, which costs them points
    bool disableOnDeath = true;                                         // a destroyed one vanishes
    std::vector<Ref<MPDMObjectiveRush>> nextObjectiveSet;               // whose turn it is after this one; none: the round ends
    std::vector<Ref<MPDMObjectiveRush>> dependentObjectives;            // which have to be gone for that, too
    std::vector<Ref<SceneObject>> spawnOnDeath;                         // templates
    std::vector<Ref<SceneObject>> destroyOnDeath;                       // for good
    std::vector<Ref<SceneObject>> setActiveOnDeath, deactivateOnDeath;  // until the next round begins
    std::string armMessage = "Arm", disarmMessage = "Disarm";
    float armDuration = 5, disarmDuration = 5;  // s, for which a player holds the key
    float armedDuration = 10;                   // s, until the charge goes off
    int armScoreAmount = 25, disarmScoreAmount = 25;
    Ref<AudioClip> armedAlertAudioClip;
    std::vector<Ref<PulsingLight>> pulsingLights;  // these two: while it is armed
    std::vector<Ref<PulsingEmission>> pulsingEmissions;
    bool executeOnDeathEvent = false;  // it raises "OnDeath" (Vec3, Vec3, SceneObject* attacker) on its object

    Event<float /*amount*/, const Vec3& /*position*/, const Vec3& /*force*/, SceneObject* /*attacker*/> OnDamageEvent;
    Event<float /*amount*/> OnHealEvent;
    Event<const Vec3& /*position*/, const Vec3& /*force*/, SceneObject* /*attacker*/> OnDeathEvent;

    MPDMObjectiveRush() { gameType = "Rush"; }

    bool IsItsTurn() const { return target_.IsItsTurn; }
    bool IsArmed() const { return target_.Fuse > 0; }
    float Health() const { return target_.Health; }
    bool CanInteract(const MPPlayer& player) const;  // attackers arm it, and defenders disarm it
    const std::string& AbilityMessage() const { return IsArmed() ? disarmMessage : armMessage; }
    float InteractDuration() const { return IsArmed() ? disarmDuration : armDuration; }  // s
    void Interact(const MPPlayer& player);  // by its own peer, after it has held the key: asks the master client

    int WinningTeam() const override;
    int CountOf(int team) const override;
    std::string StandingOf(int team) const override;
    const char* Counted() const override { return "targets"; }

    SceneObject& HitObject() const override { return Owner(); }
    bool IsAlive() const override { return IsItsTurn() && target_.Health > 0; }
    void Damage(const DamageData& damage) override;
    bool Heal(float amount) override;

    void InteractRPC(int32_t playerId, const RoomMessage& message);  // asked of the master client, and then told by it
    void UpdatePlayerScoreRPC(int32_t playerId, int32_t score, float health, const RoomMessage& message);  // from it

    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnFrame() override;

private:
    struct Target {
        bool IsItsTurn = false;
        float Health = 0;
        double Fuse = 0;    // when the charge goes off, by RoomClient::ServerTime(); 0: it isn't armed
        int32_t Armer = 0;  // the player's number ...
        int32_t Team = 0;   // ... and team
    };
    void OnSetUp() override;
    void FullReset() override;

    void NoteWhoIsClose();
    bool HasHeldLongEnough(const MPPlayer& player) const;
    void Arm(const MPPlayer& player);
    void Disarm(const MPPlayer& player);
    void BeDestroyed(int32_t playerId);
    void GoOn();
    void ShowTarget();
    void SetAlarm(bool isOn);
    void TellTeams() const;

    Target target_;
    std::map<int32_t, double> closeSince_;  // by player, for as long as it can be armed or disarmed
    int side_ = -1;
    Ref<AudioSource> alarm_;
    bool isAlarmed_ = false;
};

}  // namespace game
