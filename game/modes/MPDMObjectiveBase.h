#pragma once

#include "engine/relay/RoomView.h"
#include "game/match/MPMaster.h"

#include <map>
#include <set>
#include <vector>

namespace engine {
class MeshRenderer;
}

namespace game {

class MPPlayer;
class SpawnPoint;

// The master client sees the others where they were a moment ago. It believes that they touch what is this near, in m.
inline constexpr float ReachOfCopies = 3;

// Whether the match is one of this type; if not, the component's object goes. So one map serves all modes.
bool StaysInMatch(Component& self, const std::string& gameType);

// What teams fight for: a flag, a pole, a target. It lies in the scene of a map, with a RoomView and a trigger.
//
// The master client decides. Everybody else knows as much as it does, by its calls and by the state of the view, so that
// somebody who comes late sees the same, and the next master client can go on. A call that asks the master client for something
// is the one by which it then tells all others.
//
// While a player stands in the trigger, each frag counts more. Spawn points below it serve the team that defends it. Whenever
// that is another one, it raises "OnSetTeamOwner" (int32_t team, false) on its object and on those below.
class MPDMObjectiveBase : public Component, public RoomStream {
public:
    std::string gameType;          // of the matches for which it lies on the map; each kind has its own
    int defendingTeamNumber = -1;  // -1: none
    int spawnGrouping = -1;        // of the spawn points below it; -1: that of the player whose team defends it
    int defendScoreAmount = 10;    // on top of a frag, for defenders, and for all while nobody defends it ...
    int attackScoreAmount = 10;    // ... and for others
    int capturingScoreAmount = 10;
    int captureScoreAmount = 50;
    bool useDefendingTeamColor = false;                 // else players see their own team as blue, and all others as red
    Ref<SceneObject> objectiveObject;                   // that moves, and returns with each round; none: its own
    std::vector<Ref<MeshRenderer>> objectiveRenderers;  // that have the team's colour; none: the first one of that object

    // From the master client.
    void AddBonusRPC(int32_t playerId, int32_t bonus, const RoomMessage& message);
    void RemoveBonusRPC(int32_t playerId, const RoomMessage& message);

    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;
    void OnTriggerEnter(Collider& other) override { NotePresence(other); }
    void OnTriggerStay(Collider& other) override { NotePresence(other); }

protected:
    static bool IsPlayed();  // else nobody can achieve anything
    static bool IsOfTeam(const MPPlayer& player, int team);
    static void AddScore(int32_t playerId, int32_t score);
    static void AddExtraScore(int team, int32_t score);

    virtual void OnSetUp() {}  // once, in a match of its type
    virtual void FullReset();  // as at the beginning of a round
    virtual Color ColorNow() const;
    void PutBack();  // its object, to where it was at first
    void TellTeamAgain() { shownTeam_.reset(); }

    RoomView& View() const { return *Ref(Owner().Get<RoomView>()); }
    std::vector<MPPlayer*> PlayersInZone() const;  // who live, in the order in which they came into the match

private:
    struct Bonus {
        int32_t Player = 0, Amount = 0;
    };
    void NotePresence(const Collider& other);
    bool IsSeen(int32_t playerId) const;
    void ForgetLeftovers();
    bool HasBonus(int32_t playerId) const;
    void ShareBonuses();
    void ShareSpawnPoints();
    void ShowTeam();

    std::vector<Bonus> bonuses_;           // that players have now
    std::map<int32_t, double> presences_;  // by player: when it was last seen in the trigger
    std::set<int32_t> leftovers_;          // who still seem to stand where the last round has ended
    double roundBeganAt_ = -INFINITY;
    std::vector<Ref<SpawnPoint>> spawnPoints_;
    std::vector<Ref<SceneObject>> originalObjects_;
    Vec3 startPosition_{0, 0, 0};
    Quat startRotation_ = Identity;
    std::optional<int> shownTeam_;
};

}  // namespace game
