#pragma once

namespace game {

// Removes what the last round has left: what is in the air, and effects that are still seen. An MPPersistantSceneObject stays.
void CleanScene();

}  // namespace game
