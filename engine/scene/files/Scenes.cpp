/*
 * Finds scenes by index, name or path in the SceneList asset, and queues requests to load or
 * unload them. Load and Unload change nothing at once: they put a Request in the queue and return
 * its SceneChange, through which the caller can hold the change or see it done. ChangeScenes
 * empties the queue at a frame point and carries out what is not held.
 */
#include "engine/scene/Scenes.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Guarded.h"
#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/files/ContentFile.h"

#include <filesystem>

namespace engine {

ASSET(SceneList) {
    field("scenes", &SceneList::scenes).Help("Paths in the content folder. 0 is the start menu, 1 the loading screen.");
    field("joined", &SceneList::joined).Help("Names of scenes that only a game leads to. --scene does not offer them");
}

namespace Scenes {

namespace {

constexpr std::string_view ListPath = "Scenes";

struct Request {
    std::shared_ptr<SceneChange> Change;
    uint32_t StageId;
    std::string Scene;             // the path to load, or the name to unload
    std::optional<LoadMode> Mode;  // none for an unload
};
PerPeer<std::vector<Request>> requests;

// Null without the asset; Paths then gives an empty span, so that Count is 0 and no index is
// valid.
const SceneList* List() { return Assets::Exists(ListPath) ? Assets::Load<SceneList>(ListPath) : nullptr; }

std::span<const std::string> Paths() {
    const SceneList* list = List();
    return list ? list->scenes : std::span<const std::string>();
}

// Load asks this before it queues a request, and CarryOut asks again, since the file may be gone
// by then.
bool ExpectFile(std::string_view path) {
    if (HasFile(path)) return true;
    Log::Error("{}.asset lists {}, but {} has no such scene", ListPath, path, Assets::Root());
    return false;
}

std::shared_ptr<SceneChange> Ask(std::string scene, std::optional<LoadMode> mode) {
    requests->push_back({std::make_shared<SceneChange>(), Stage::Current().Id(), std::move(scene), mode});
    return requests->back().Change;
}

// The file is checked before the open scenes are unloaded, so a Replace with a missing file leaves
// them as they are. Unloading a name that is not open does nothing.
void CarryOut(const Request& request, Stage& stage) {
    if (!request.Mode) {
        if (Scene* scene = FindOpen(request.Scene)) stage.UnloadSceneNow(*scene);
    } else if (ExpectFile(request.Scene)) {
        if (request.Mode == LoadMode::Replace) stage.UnloadAllScenesNow();
        stage.LoadScene(request.Scene);
    }
}

void ChangeScenes() {
    Stage& stage = Stage::Current();
    std::vector<Request> held;
    // The queue is emptied first, so that a listener can ask for another change during the loop.
    // That request lands in the new queue and waits for the next call.
    for (Request& request : std::exchange(*requests, {})) {
        // Drops what was asked for on a stage that is no longer the current one.
        if (request.StageId != stage.Id()) continue;
        SceneChange& change = *request.Change;
        change.Progress = SceneChange::Ready;
        // A held change does not stop those behind it: with A held and B not, B is carried out now
        // and A stays queued.
        if (change.IsHeld) {
            if (request.Change.use_count() > 1) held.push_back(std::move(request));  // else nobody can let it go on
            continue;
        }
        RunGuarded("A change of scenes", [&] { CarryOut(request, stage); });
        change.Progress = 1;
        // Done means dealt with, not loaded: it is also set when ExpectFile found no file.
        change.IsDone = true;
        RunGuarded("A listener to a change of scenes", [&] { change.OnDone(); });
    }
    // Held requests go back in front of those that listeners have just added, which keeps the
    // order of asking.
    requests->insert(requests->begin(), held.begin(), held.end());
}
AT_FRAME_POINT(Begin, -10, ChangeScenes);

}  // namespace

int Count() { return static_cast<int>(Paths().size()); }

std::string PathAt(int index) { return index >= 0 && index < Count() ? Paths()[index] : ""; }

// "Scenes/Town/Harbor" gives "Harbor". Without a slash, rfind returns npos, and npos + 1 wraps to
// 0, which keeps the whole path.
std::string NameAt(int index) {
    const std::string path = PathAt(index);
    return path.substr(path.rfind('/') + 1);
}

bool OpensAlone(int index) {
    const std::string name = NameAt(index);
    // A name that is not empty comes from the list, so List() is not null behind the &&.
    return !name.empty() && std::ranges::find(List()->joined, name) == List()->joined.end();
}

// The first match wins when two folders hold scenes of the same name. An empty name matches
// nothing.
std::optional<int> IndexOf(std::string_view name) {
    for (int index = 0, count = name.empty() ? 0 : Count(); index < count; ++index) {
        if (NameAt(index) == name) return index;
    }
    return std::nullopt;
}

// With the error code, a path that cannot be examined counts as no file instead of throwing.
bool HasFile(std::string_view path) {
    std::error_code error;
    return std::filesystem::is_regular_file(ContentFile::FileName(path, ContentFile::SceneEnding), error);
}

bool CanBeNamed(std::string_view path) { return !ContentFile::FileName(path, ContentFile::SceneEnding).empty(); }

// For "Town", a listed scene of that name comes first, then Scenes/Town if it has a file, then
// "Town" itself as a path.
std::string PathOfTyped(std::string_view name) {
    if (name.ends_with(ContentFile::SceneEnding)) name.remove_suffix(ContentFile::SceneEnding.size());
    if (const std::optional<int> index = IndexOf(name)) return PathAt(*index);
    const std::string usual = fmt::format("Scenes/{}", name);
    return HasFile(usual) ? usual : std::string(name);
}

Scene* FindOpen(std::string_view name) {
    for (const auto& scene : Stage::Current().Scenes()) {
        if (scene->Name() == name) return scene.get();
    }
    return nullptr;
}

// Null means that nothing was queued, and the log says why.
std::shared_ptr<SceneChange> Load(int index, LoadMode mode) {
    std::string path = PathAt(index);
    if (!path.empty()) return ExpectFile(path) ? Ask(std::move(path), mode) : nullptr;
    Log::Error("{}.asset has no scene with the index {}", ListPath, index);
    return nullptr;
}

std::shared_ptr<SceneChange> Load(std::string_view name, LoadMode mode) {
    if (const std::optional<int> index = IndexOf(name)) return Load(*index, mode);
    Log::Error("{}.asset has no scene \"{}\"", ListPath, name.substr(0, 200));
    return nullptr;
}

std::shared_ptr<SceneChange> Unload(int index) { return Unload(NameAt(index)); }
// Unlike Load, this does not look in the list, so an open scene that is not listed can be unloaded
// too.
std::shared_ptr<SceneChange> Unload(std::string_view name) { return Ask(std::string(name), std::nullopt); }

bool WillChange() {
    return std::ranges::any_of(*requests, [](const Request& request) { return !request.Change->IsHeld; });
}

}  // namespace Scenes

}  // namespace engine
