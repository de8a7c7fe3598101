#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/SceneBuilder.h"
#include "engine/scene/Stage.h"

namespace engine {

// Puts the objects of another scene's file below its object while the scene loads. So scenes share what they have in common.
struct IncludedScene : SceneBuilder {
    std::string file;

    void BuildScene() override {
        if (!GetStage().LoadBelow(file, Owner()))
            Log::Error("{}: there is no {}.scene. Name a file of content/ without its ending.", Owner().Name(), file);
    }
};
COMPONENT(IncludedScene) { field("file", &IncludedScene::file).Help("Its path in content/, without the ending"); }

}  // namespace engine
