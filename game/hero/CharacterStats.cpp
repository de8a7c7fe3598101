/*
 * Describes the designers' character assets field by field, and copies them into the plain structs
 * that a running game changes. The copies are taken once, at construction, so later changes to a
 * character do not reach its asset, nor the other way round.
 */
#include "game/hero/CharacterStats.h"

#include "engine/scene/Describe.h"

namespace game {

ASSET(BaseCharacterStats) {
    using T = BaseCharacterStats;
    // The quoted names are separate from the C++ members: renaming a member leaves the name in
    // quotes as it was.
    field("health", &T::health).Range(0, 1000000);
    field("walkSpeed", &T::walkSpeed).Range(0, 100).Unit("m/s");
    field("runModifier", &T::runModifier).Range(0, 100);
    field("race", &T::race);
    field("sexuality", &T::sexuality);
}

ASSET(BasePlayerStats) {
    using T = BasePlayerStats;
    field.Base<BaseCharacterStats>();
    field("characterName", &T::characterName);
    field("characterPrefab", &T::characterPrefab);
    field("charisma", &T::charisma);
    field("agility", &T::agility);
    field("strength", &T::strength);
    field("accuracy", &T::accuracy);
    field("shootingSkill", &T::shootingSkill);
    field("tradingSkill", &T::tradingSkill);
    field("infamyLevel", &T::infamyLevel);
}

CharacterStats::CharacterStats(const BaseCharacterStats& source)
    : Health(source.health),
      WalkSpeed(source.walkSpeed),
      RunModifier(source.runModifier),
      MyRace(source.race),
      MySexuality(source.sexuality) {}

// The base constructor copies what every character has. infamyLevel has no counterpart here and
// stays with the asset.
PlayableCharacterStats::PlayableCharacterStats(const BasePlayerStats& source)
    : CharacterStats(source),
      CharacterName(source.characterName),
      CharacterPrefab(source.characterPrefab),
      Charisma(source.charisma),
      Agility(source.agility),
      Strength(source.strength),
      Accuracy(source.accuracy),
      ShootingSkill(source.shootingSkill),
      TradingSkill(source.tradingSkill) {}

}  // namespace game
