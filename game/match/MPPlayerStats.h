#pragma once

#include "engine/relay/RoomValue.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <span>
#include <string>
#include <vector>

namespace game {

class MPPlayer;
class MPPlayerStats;

// A value of a player that travels under its name.
struct PlayerStat {
    std::string_view Name;
    RoomValue (*Get)(MPPlayerStats& stats);
    void (*Set)(MPPlayerStats& stats, const RoomValue& value);  // leaves things as they are when the type is wrong
};

// What the match counts and shares of the player beside it: "ModelIndex", "Team", "Health", "Shots", "Position", "Rotation",
// "StartPosition" and "Grouping".
class MPPlayerStats : public Component {
public:
    virtual std::span<const PlayerStat> Declared() const;
    std::vector<std::string> Names() const;
    RoomValue Get(std::string_view stat);  // empty, after an error line, for a name that isn't declared
    void Set(std::string_view stat, const RoomValue& value);
    RoomTable All();
    void SetFromHashtable(const RoomTable& table);  // what isn't declared here is left out
    virtual RoomTable Earned() { return {}; }       // what a player who dropped out finds again when he comes back

    virtual void FullReset();  // as at the beginning of a match
    static void FullResetAll();

    MPPlayer* Player() const;
};

// In scored modes also "Deaths", "Frags", "Score" and "BonusScore". On its object it raises "OnScorePoints" (int32_t change).
class MPDMPlayerStats final : public MPPlayerStats {
public:
    int32_t Frags = 0, Deaths = 0;
    int32_t BonusScore = 0;  // comes on top of each frag

    int32_t Score() const { return score_; }
    void SetScore(int32_t score);

    std::span<const PlayerStat> Declared() const override;
    RoomTable Earned() override;
    void FullReset() override;

private:
    int32_t score_ = 0;
};

}  // namespace game
