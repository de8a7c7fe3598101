#pragma once

#include "engine/navigation/Navigation.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Stage.h"
#include "game/Game.h"

namespace game {

// Writes templates and settings into content/Generated, one after the other: later ones refer to earlier ones.
// Folders end with a slash.
class TemplateWriter {
public:
    explicit TemplateWriter(Stage& stage) : stage_(stage) {}
    bool IsGood() const { return isGood_; }

    SceneObject& Start(const std::string& name) { return stage_.Create(name); }
    SceneObject& Child(SceneObject& parent, const std::string& name, const Vec3& position = Zero, float yaw = 0);
    // A child that shows a mesh of that name.
    SceneObject& Show(SceneObject& parent, const char* mesh, const Vec3& position = Zero, float yaw = 0);

    // Tells the navigation mesh what a rectangle is, and maps where pavements are. It lies a little below the plane that people
    // stand on.
    void AddGround(SceneObject& root, NavArea area, Vec2 least, Vec2 most);

    // The server lets nobody stay there: see game/world/Water.h.
    void AddWater(SceneObject& root, Vec2 least, Vec2 most);

    // Something low that one sees and shoots over. Without a height it is a barrier that nobody sees, nor gets across.
    void AddRail(SceneObject& root, Vec2 from, Vec2 to, float height = 0);

    void AddHedge(SceneObject& root, Vec2 middle, Vec2 size);

    Ref<SceneObject> Save(SceneObject& root, const char* folder = "");
    template <typename T>
    Ref<T> Save(T& asset, const char* folder) {
        SaveAsset(asset, folder);
        return asset;
    }

private:
    SceneObject& PartOn(SceneObject& root, const char* name, const char* layer);
    void SaveAsset(SettingsAsset& asset, const char* folder);

    Stage& stage_;
    bool isGood_ = true;
};

}  // namespace game
