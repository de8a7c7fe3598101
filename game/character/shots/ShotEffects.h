#pragma once

#include "engine/physics/Queries.h"
#include "game/character/CharacterWeapon.h"

namespace game {

// What a shot from the shooter's chest hits first. The dead don't stop it.
std::optional<Hit> WhatIsHit(const SceneObject& shooter, const Vec3& way, float length);

// The tracer of a shot that hits at once, and what it leaves there.
void ShowFlight(const CharacterWeapon& weapon, const SceneObject& shooter, const Vec3& muzzle, const Vec3& target);

}  // namespace game
