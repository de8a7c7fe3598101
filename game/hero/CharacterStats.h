#pragma once

#include "engine/scene/Assets.h"
#include "game/Game.h"

namespace game {

// What sets apart those whom a player can be. Civilians have traits of the same names.
namespace hero {
enum class Race : int32_t { Harbour, Hills, Islands, Valley, Count };
enum class Sexuality : int32_t { First, Second, Third };
enum class Religion : int32_t { Sun, Moon, Rain, Wind, Stone, Ember, None, Count };
}  // namespace hero

// What somebody is like, as designers set it.
class BaseCharacterStats : public SettingsAsset {
public:
    int32_t health = 100;
    float walkSpeed = 2;    // m/s
    float runModifier = 1;  // times as fast
    hero::Race race = {};
    hero::Sexuality sexuality = {};
};

class BasePlayerStats final : public BaseCharacterStats {
public:
    std::string characterName;
    Ref<SceneObject> characterPrefab;
    int32_t charisma = 0, agility = 0, strength = 0;
    float accuracy = 0;
    int32_t shootingSkill = 0, tradingSkill = 0, infamyLevel = 0;
};

// The same of one player, who changes while he plays.
struct CharacterStats {
    int32_t Health = 0;
    float WalkSpeed = 0, RunModifier = 0;
    hero::Race MyRace = {};
    hero::Sexuality MySexuality = {};

    CharacterStats() = default;
    explicit CharacterStats(const BaseCharacterStats& source);
};

struct PlayableCharacterStats : CharacterStats {
    std::string CharacterName;
    Ref<SceneObject> CharacterPrefab;
    int32_t Charisma = 0, Agility = 0, Strength = 0;
    float Accuracy = 0;
    int32_t ShootingSkill = 0, TradingSkill = 0;

    PlayableCharacterStats() = default;
    explicit PlayableCharacterStats(const BasePlayerStats& source);
};

}  // namespace game
