/*
 * Loads settings and templates once for each path, keeps them in a store and hands out the same
 * object until it is destroyed or Clear is called. A load makes the objects, enters them in the
 * store and only then reads their fields, so files that name each other find what is already
 * there. ReadFields works through the files that turn up meanwhile as a queue, not by recursion.
 * Scenes go the same way through ContentFile but are not kept: each load makes new objects, which
 * the stage then wakes or links below a parent.
 */
#include "engine/scene/Assets.h"

#include "engine/base/Guarded.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/scene/StageInside.h"
#include "engine/scene/files/ContentFile.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <map>

namespace engine {

namespace {

// ./run names the folder, since it can be called from anywhere.
std::string UsualRoot() {
    // Without the variable it is "content" below the working directory.
    const char* folder = std::getenv("CITY_CONTENT");
    return folder ? folder : "content";
}

struct Store {
    std::string Root = UsualRoot();
    // What Clear deletes: settings from files and those from CreateAsset. An entry turns null when
    // its asset is destroyed elsewhere.
    std::vector<Ref<SettingsAsset>> Owned;
    // By path without ending. An entry can outlive its asset and is then null, so a lookup has to
    // test both.
    std::map<std::string, Ref<SettingsAsset>, std::less<>> Assets;
    std::map<std::string, Ref<SceneObject>, std::less<>> Templates;
    std::map<std::string, bool, std::less<>> Missing;  // by path with ending; said once
    // Files whose fields are still to be read. Each may name further files, so they are read one after the other and not
    // inside each other, however long the chain is.
    std::vector<std::unique_ptr<ContentFile>> Unread;
    bool Reading = false;
};
Store& TheStore() {
    static PerPeer<Store> store;
    return *store;
}

// Only the outermost call loops; a call from inside it just queues its file. If A names B and C, A
// is read first, which queues both, then C, then B; the parts are made in the order B, C, A. Until
// the loop gets there, whoever named B holds an object whose fields still have their defaults.
void ReadFields(std::unique_ptr<ContentFile> file) {
    Store& store = TheStore();
    store.Unread.push_back(std::move(file));
    if (store.Reading) return;
    store.Reading = true;
    std::vector<std::unique_ptr<ContentFile>> read;
    while (!store.Unread.empty()) {
        read.push_back(std::move(store.Unread.back()));
        store.Unread.pop_back();
        read.back()->ReadFields();
    }
    store.Reading = false;
    for (auto last = read.rbegin(); last != read.rend(); ++last) (*last)->MakeParts();  // what is named, before what names it
}

// Null when there is no such file, which is said the first time.
std::unique_ptr<ContentFile> Open(std::string_view path, std::string_view ending) {
    // Map nodes stay where they are, so the reference remains good during the load. A file that
    // has appeared since is tried again, as the flag alone does not end the search.
    bool& missing = TheStore().Missing[fmt::format("{}{}", path, ending)];
    if (missing && !std::filesystem::exists(ContentFile::FileName(path, ending))) return nullptr;
    auto file = ContentFile::Open(path, ending);
    missing = !file;
    return file;
}

std::string LastPart(std::string_view path) { return std::string(path.substr(path.rfind('/') + 1)); }

}  // namespace

void Assets::SetRoot(std::string folder) { TheStore().Root = std::move(folder); }

const std::string& Assets::Root() { return TheStore().Root; }

SettingsAsset* Assets::LoadAsset(std::string_view path) {
    Store& store = TheStore();
    const auto known = store.Assets.find(path);
    if (known != store.Assets.end() && known->second) return known->second.Get();

    auto file = Open(path, ContentFile::AssetEnding);
    SettingsAsset* asset = file ? file->MakeAsset() : nullptr;
    if (!asset) return nullptr;
    asset->path_ = path;
    asset->name_ = LastPart(path);
    store.Owned.emplace_back(asset);
    // Entered before the fields are read: a file that names itself, directly or through others,
    // then gets this asset and does not load it anew.
    store.Assets[asset->path_] = asset;
    ReadFields(std::move(file));
    return asset;
}

SceneObject* Assets::LoadTemplate(std::string_view path) {
    Store& store = TheStore();
    const auto known = store.Templates.find(path);
    if (known != store.Templates.end() && known->second) return known->second.Get();

    auto file = Open(path, ContentFile::TemplateEnding);
    if (!file) return nullptr;
    const std::vector<SceneObject*> roots = file->MakeObjects();
    // A reference without an id means the root, so there must be exactly one. The surplus objects
    // were already made and are destroyed here.
    if (roots.size() != 1) {
        Log::Error("{}.template should hold one object with all others below it, not {}", path, roots.size());
        for (SceneObject* root : roots) DestroyNow(root);
        return nullptr;
    }
    store.Templates[std::string(path)] = roots.front();
    ReadFields(std::move(file));
    return roots.front();
}

bool Assets::Exists(std::string_view path) {
    return std::ranges::any_of(std::array{ContentFile::AssetEnding, ContentFile::TemplateEnding, ContentFile::SceneEnding},
                               [&](std::string_view ending) {
                                   // Taking an error code keeps is_regular_file from throwing; a
                                   // failed look counts as not there.
                                   std::error_code error;
                                   const std::string file = ContentFile::FileName(path, ending);
                                   return !file.empty() && std::filesystem::is_regular_file(file, error);
                               });
}

// The type must be one of settings with a Create, as the result is cast without a check.
SettingsAsset* Assets::CreateAsset(const TypeInfo& type) {
    auto* asset = static_cast<SettingsAsset*>(type.Create());
    asset->type_ = &type;
    std::vector<Ref<SettingsAsset>>& owned = TheStore().Owned;
    // Done only when the vector would have to grow, so the sweep costs little for each asset.
    if (owned.size() == owned.capacity()) std::erase(owned, nullptr);  // those that were destroyed make room first
    owned.emplace_back(asset);
    if (const Stage* stage = Stage::FindCurrent(); stage && stage->inside_->Building)
        stage->inside_->Building->builtAssets_.emplace_back(asset);
    return asset;
}

// The path is not copied. Until the copy is saved, references to it have no file that they could
// name.
SettingsAsset& ContentFile::CopyAsset(const SettingsAsset& original) {
    SettingsAsset* copy = Assets::CreateAsset(original.Type());
    copy->SetName(original.Name());
    const SettingsAsset* from = &original;
    for (const Field& field : original.Type().Fields()) field.Type->Assign(field.In(copy), field.In(from));
    return *copy;
}

SettingsAsset& CopyAsset(const SettingsAsset& original) { return ContentFile::CopyAsset(original); }

bool Assets::Save(SettingsAsset& asset, std::string_view path) {
    const std::string before = std::exchange(asset.path_, std::string(path));  // what refers to itself means the new file
    if (!ContentFile::Save(asset, path)) {
        // The write failed, so the asset goes back to the path that it had.
        asset.path_ = before;
        return false;
    }
    asset.name_ = LastPart(path);
    TheStore().Assets[asset.path_] = &asset;
    return true;
}

bool Assets::SaveTemplate(SceneObject& root, std::string_view path) {
    SceneObject* object = &root;
    if (!ContentFile::Save({&object, 1}, path, ContentFile::TemplateEnding)) return false;
    // What was saved from a scene lives on there; the path then means what the file says.
    auto& templates = TheStore().Templates;
    // A template that was saved now stands for its path. For an object of a scene the old entry
    // goes, and the next LoadTemplate reads the file.
    if (root.IsTemplate()) templates[std::string(path)] = root;
    else if (const auto old = templates.find(path); old != templates.end()) templates.erase(old);
    return true;
}

void Assets::Clear() {
    Store& store = TheStore();
    // The lists are taken out of the store before anything is destroyed, so destructors that reach
    // the store do not change what is being walked. Deleting a null entry does nothing.
    for (const Ref<SettingsAsset>& asset : std::exchange(store.Owned, {})) delete asset.Get();
    for (const auto& [path, root] : std::exchange(store.Templates, {})) {
        if (root) DestroyNow(root.Get());
    }
    store.Assets.clear();
    store.Missing.clear();
}

void Assets::ReportType(const SettingsAsset& asset, std::string_view wanted) {
    Log::Error("{}.asset holds a {}, not a {}", asset.Path(), asset.Type().Name, wanted);
}

// Any object of a template's tree will do, since its root is what is compared. The view points
// into the map's key and lasts as long as the entry.
std::string_view Assets::TemplatePath(const SceneObject& object) {
    const SceneObject& root = object.Root();
    for (const auto& [path, known] : TheStore().Templates) {
        if (known == &root) return path;
    }
    return {};
}

Scene* Stage::LoadScene(std::string_view path) {
    // The scene is created only after the file was read, so a missing file leaves no empty scene
    // behind. Wake comes after fields and parts.
    const auto file = ContentFile::Open(path, ContentFile::SceneEnding);
    if (!file) return nullptr;
    const std::vector<SceneObject*> roots = file->MakeObjects();
    file->ReadFields();
    file->MakeParts();
    if (roots.empty()) Log::Warning("The scene {} holds no objects", path);
    Scene& scene = CreateScene(LastPart(path));
    Wake(scene, roots);
    RunGuarded("A listener to OnSceneLoaded", [&] { OnSceneLoaded(scene); });
    return &scene;
}

bool Stage::LoadBelow(std::string_view path, SceneObject& parent) {
    const auto file = ContentFile::Open(path, ContentFile::SceneEnding);
    if (!file) return false;
    const std::vector<SceneObject*> roots = file->MakeObjects();
    file->ReadFields();
    file->MakeParts();
    // MakeObjects made these as roots of their own. They are taken out there before they are
    // linked below the parent, and their places are worked out again because the parent's now
    // counts.
    Inside::Unlink(roots);
    for (SceneObject* root : roots) {
        root->LinkTo(&parent, parent.scene_);
        root->SetSceneBelow(parent.scene_);
        root->PlaceChanged();
    }
    inside_->Settle(roots, /*everything=*/true);
    return true;
}

bool Stage::SaveScene(const Scene& scene, std::string_view path) const {
    if (scene.isBuilt_) {
        Log::Error("{} is not saved: it was built while it loaded, and the next load would build it twice", scene.Name());
        return false;
    }
    return ContentFile::Save(scene.Roots(), path, ContentFile::SceneEnding);
}

}  // namespace engine
