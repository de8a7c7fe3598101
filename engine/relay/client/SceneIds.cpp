// Views of different scenes have different ids, also if the scenes are never open together.
#include "engine/base/Log.h"
#include "engine/relay/RoomView.h"
#include "engine/relay/protocol/Messages.h"
#include "engine/scene/Assets.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/SceneCopy.h"
#include "engine/scene/Stage.h"

#include <filesystem>
#include <fstream>
#include <set>

namespace engine {

namespace {

std::set<int32_t> SceneIdsOfContent() {
    std::set<int32_t> ids;
    std::error_code error;
    constexpr auto Options = std::filesystem::directory_options::follow_directory_symlink;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(Assets::Root(), Options, error)) {
        if (entry.path().extension() != ".scene" && entry.path().extension() != ".template") continue;
        std::ifstream file(entry.path());
        for (std::string line; std::getline(file, line);) {
            const size_t at = line.find("ceneId ");  // "sceneId" of a RoomView, "SceneId" of a match's mode
            if (at != std::string::npos) ids.insert(std::atoi(line.c_str() + at + 7));
        }
    }
    return ids;
}

void TakeFreeId(RoomView& view, std::set<int32_t>& taken) {
    for (int32_t id = 1; id < relay::ViewsOfAPlayer; id += 2) {
        if (!taken.insert(id).second) continue;
        view.sceneId = id;
        return;
    }
    Log::Error("{}: no sceneId is free. Take the RoomView from objects that need none.", PathInScene(view));
}

// The copy begins anew where all files end, the one that it was read from included.
void TakeFreeIds(const Scene& copy) {
    std::set<int32_t> taken = SceneIdsOfContent();
    for (const SceneObject* root : copy.Roots()) {
        for (RoomView* view : root->GetAllInChildren<RoomView>(/*includeInactive=*/true)) {
            if (view->sceneId != 0) TakeFreeId(*view, taken);
        }
    }
}
ON_SCENE_COPY(TakeFreeIds);

EDIT_ACTION(RoomView, "Take a free id", [](RoomView& view) {
    std::set<int32_t> taken = SceneIdsOfContent();
    for (const RoomView* each : view.GetStage().FindAll<RoomView>()) taken.insert(each->sceneId);
    TakeFreeId(view, taken);
});

}  // namespace

}  // namespace engine
