#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Lets a map be played alone, without the room service: one character, whose player is the master client. Its object stands
// where the character is to stand. In a map that is entered through a room it removes itself.
//
// Raises "DisableMultiplayerGUI", and "OnPlayerEnteredRoom" as a match does.
class MPSinglePlayerTest final : public Component {
public:
    enum class SpawnMode : uint8_t { Scene, Template };

    Ref<SceneObject> character;  // one of the scene, or a template. None: the first one of the scene
    int teamNumber = -1;         // -1: none
    int modelIndex = 0;          // the nearest that there is
    bool addAllItemsToCharacter = false;
    std::vector<Ref<SceneObject>> objectsToDisable;
    SpawnMode spawnMode = SpawnMode::Scene;

    void InitializeCharacter(SceneObject* spawned);  // makes it that of the local player

    void OnStart() override;

private:
    void ClearScene();
    SceneObject* ObtainCharacter();  // null after an error line
};

}  // namespace game
