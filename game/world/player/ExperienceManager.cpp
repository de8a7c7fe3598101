/*
 * Registers the component and describes its one field, ExperienceUI.
 */
#include "game/world/player/ExperienceManager.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(ExperienceManager) { field("ExperienceUI", &ExperienceManager::ExperienceUI); }

}  // namespace game
