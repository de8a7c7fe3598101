#pragma once

#include "engine/scene/Assets.h"
#include "engine/scene/Event.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

class Scene;

// content/Scenes.asset: the scenes that the game can go to. A scene's name is the last part of its path.
struct SceneList : SettingsAsset {
    std::vector<std::string> scenes;  // an empty path keeps its index free
    std::vector<std::string> joined;  // names of those that are empty unless a game leads there
};

enum class LoadMode : uint8_t {
    Replace,  // the open scenes are gone before its first hook runs; only kept objects stay
    Beside,
};

// A load or an unload that was asked for. It happens when the next frame begins, in the order of asking.
struct SceneChange {
    static constexpr float Ready = 0.9f;

    bool IsHeld = false;  // a held load waits at exactly `Ready`, and lets later ones pass
    float Progress = 0;   // 0, `Ready`, 1
    bool IsDone = false;
    Event<> OnDone;  // for a load: after the scene's creation hooks and Stage::OnSceneLoaded, before its start hooks
};

namespace Scenes {

inline constexpr int StartMenu = 0, LoadingScreen = 1;

int Count();
std::string PathAt(int index);  // empty when there is none
std::string NameAt(int index);
bool OpensAlone(int index);
std::optional<int> IndexOf(std::string_view name);  // the lowest
bool HasFile(std::string_view path);                // listed or not
bool CanBeNamed(std::string_view path);             // whether a file could have that path
// What a person types: a name of the list, a scene in content/Scenes, or else a path, with or without its ending.
std::string PathOfTyped(std::string_view name);
Scene* FindOpen(std::string_view name);

// Null, after one error line, when the list has no such scene or its file is missing. Nothing changes then.
std::shared_ptr<SceneChange> Load(int index, LoadMode mode = LoadMode::Replace);
std::shared_ptr<SceneChange> Load(std::string_view name, LoadMode mode = LoadMode::Replace);
// A scene that is not open by then counts as unloaded.
std::shared_ptr<SceneChange> Unload(int index);
std::shared_ptr<SceneChange> Unload(std::string_view name);
bool WillChange();  // when the next frame begins, which may then take long

}  // namespace Scenes

}  // namespace engine
