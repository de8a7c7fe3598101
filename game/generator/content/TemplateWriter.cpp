#include "game/generator/content/TemplateWriter.h"

#include "engine/scene/Assets.h"

#include <fmt/core.h>

namespace game {

SceneObject& TemplateWriter::Child(SceneObject& parent, const std::string& name, const Vec3& position, float yaw) {
    SceneObject& child = stage_.Create(name, &parent);
    child.SetLocalPosition(position);
    child.SetLocalRotation(AngleAxis(yaw, Up));
    return child;
}

SceneObject& TemplateWriter::Show(SceneObject& parent, const char* mesh, const Vec3& position, float yaw) {
    SceneObject& child = Child(parent, mesh, position, yaw);
    child.Add<MeshRenderer>().mesh = mesh;
    return child;
}

Ref<SceneObject> TemplateWriter::Save(SceneObject& root, const char* folder) {
    const std::string path = fmt::format("Generated/{}{}", folder, root.Name());
    isGood_ &= Assets::SaveTemplate(root, path);
    DestroyNow(&root);
    return Assets::LoadTemplate(path);
}

void TemplateWriter::SaveAsset(SettingsAsset& asset, const char* folder) {
    isGood_ &= Assets::Save(asset, fmt::format("Generated/{}{}", folder, asset.Name()));
}

}  // namespace game
