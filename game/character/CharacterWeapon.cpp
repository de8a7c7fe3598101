/*
 * Describes the fields of a weapon asset with their limits and units, on top of those of
 * CharacterItem. CharacterShooting reads most of them at each shot or reload, so a weapon's
 * behaviour is set by its data.
 */
#include "game/character/CharacterWeapon.h"

#include "engine/audio/AudioEvent.h"
#include "engine/scene/Describe.h"

namespace game {

ASSET(CharacterWeapon) {
    using T = CharacterWeapon;
    field.Base<CharacterItem>();
    field("model", &T::model).Help("Below \"Weapons\" of the character's Aim. Its name stands in the reports of deaths");
    field("rounds", &T::rounds).Help("That it takes; none: it never runs out");
    // At least 1, as Fire refuses a weapon whose magazine has nothing left.
    field("magazine", &T::magazine).Range(1, 10'000).Help("Rounds between two reloads");
    field("reloadTime", &T::reloadTime).Range(0, 60).Unit("s");
    // Fire adds it to the time of the next shot: 0.25 allows four a second.
    field("useInterval", &T::useInterval).Range(0.01f, 60).Unit("s").Help("From one shot to the next");
    field("isAutomatic", &T::isAutomatic).Help("It goes on firing while the trigger is held");
    field("damage", &T::damage).Range(0, 1e6).Help("Of a hit; a projectile's is that of its explosion");
    field("force", &T::force).Range(0, 1000).Unit("m/s").Help("That a hit gives");
    // The largest angle off the line of fire, not the full width: with 5, a shot strays up to 5
    // degrees to any side.
    field("spread", &T::spread).Range(0, 45).Unit("degrees");
    // Also the limit, with some slack, beyond which peers drop a shot or hit.
    field("range", &T::range).Range(1, 10'000).Unit("m");
    field("projectile", &T::projectile).Help("A template with a TrajectoryObject; none: it hits at once");
    field("projectileSpeed", &T::projectileSpeed).Range(1, 2000).Unit("m/s");
    field("explosion", &T::explosion).Help("Where the projectile ends: a template with an Explosion");
    field("tracer", &T::tracer).Help("A template that flies to where the shot hits");
    field("impact", &T::impact).Help("A template that is seen where it hits");
    field("bodyImpact", &T::bodyImpact).Help("The same where it hits somebody");
    field("shotSound", &T::shotSound);
    field("reloadSound", &T::reloadSound);
    field("emptySound", &T::emptySound);
    field("impactSound", &T::impactSound);
}
COMPONENT(FireModule) {}

}  // namespace game
