#include "engine/scene/SceneText.h"

#include "engine/base/Guarded.h"
#include "engine/scene/Stage.h"
#include "engine/scene/files/ContentFile.h"

namespace engine {

std::string TextOf(const Scene& scene) { return ContentFile::TextOf(scene.Roots(), scene.Name()); }

Scene& LoadSceneText(Stage& stage, std::string_view text, std::string name) {
    const auto file = ContentFile::Read(text, name);
    const std::vector<SceneObject*> roots = file->MakeObjects();
    file->ReadFields();
    file->MakeParts();
    Scene& scene = stage.CreateScene(std::move(name));
    stage.Wake(scene, roots);
    RunGuarded("A listener to OnSceneLoaded", [&] { stage.OnSceneLoaded(scene); });
    return scene;
}

}  // namespace engine
