#pragma once

#include "city/City.h"

namespace engine {
class SceneObject;
}

namespace city {

// The panel fades while something lies behind it that the player has to see: himself, living enemies, and most of all the
// crosshair. What he needs in a fight, like his ammunition, stays legible.
void LetSeeThrough(SceneObject& panel, bool staysLegible);

}  // namespace city
