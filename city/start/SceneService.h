#pragma once

#include "city/core/EntityWorldService.h"
#include "engine/scene/Scenes.h"

namespace city {

struct ISceneService {
    // The loading screen hides the scene, whose entities are about to go.
    Event<> OnSceneUnloaded;

    // For a scene that the list does not have, an error line is all that happens. A call during another change is ignored.
    virtual void LoadScene(int sceneId) = 0;
    virtual void LoadScene(std::string_view sceneName) = 0;

protected:
    ~ISceneService() = default;
};

// Takes the game to another scene and a new entity world, behind the loading screen. It serves one change and then destroys
// its object, so it wants one of its own.
class SceneService : public Component, public ISceneService {
public:
    Ref<IEntityWorldService> entityWorldService;  // without one it takes the scene's, or brings its own

    // The exit of any scene, with or without a service of its own.
    static void LeaveToMenu();
    static bool IsLoading();  // the loading screen hides the scene

    void Construct(IEntityWorldService* worlds);
    void LoadScene(int sceneId) override;
    void LoadScene(std::string_view sceneName) override;

private:
    void Begin(std::shared_ptr<SceneChange> load);
    Routine Change(std::shared_ptr<SceneChange> load);
    IEntityWorldService& Worlds();
};

}  // namespace city
