// What a weapon counts of its player whenever it is fired.
#include "engine/scene/Describe.h"
#include "game/character/CharacterWeapon.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerStats.h"

namespace game {

namespace {

void Count(const SceneObject& character, const std::string& stat, int32_t value) {
    const MPPlayer* player = character.GetInParents<MPPlayer>();
    MPPlayerStats* stats = player && !stat.empty() ? player->Stats() : nullptr;
    if (!stats) return;
    const RoomValue before = stats->Get(stat);
    if (const int32_t* number = before.As<int32_t>()) stats->Set(stat, *number + value);
}

}  // namespace

class MPStatsBridge final : public FireModule {
public:
    std::string stat = "Shots";
    int32_t value = 1;

    void OnFire(SceneObject& character) override { Count(character, stat, value); }
};
COMPONENT(MPStatsBridge) {
    field.Base<FireModule>();
    field("stat", &MPStatsBridge::stat).Help("A statistic of the player that is a whole number");
    field("value", &MPStatsBridge::value).Help("Is added for each shot");
}

class MPShotsFiredTracker final : public FireModule {
    void OnFire(SceneObject& character) override { Count(character, "Shots", 1); }
};
COMPONENT(MPShotsFiredTracker) { field.Base<FireModule>(); }

}  // namespace game
