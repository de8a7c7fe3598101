/*
 * Keeps the list behind each singleton service: copies join through Add, drop out through Remove,
 * and Get hands out the oldest or makes one. Each of them calls DropGone, which ties the list and
 * the `released_` flag to the current stage.
 */
#include "city/utility/SingletonSceneComponent.h"

#include "city/utility/CustomDebug.h"
#include "engine/scene/Stage.h"

#include <algorithm>

namespace city::detail {

void SingletonCopies::DropGone() {
    const Stage* current = Stage::FindCurrent();
    const uint32_t stage = current ? current->Id() : 0;
    if (stage_ != stage) released_ = false;
    stage_ = stage;
    std::erase(copies_, nullptr);
}

void SingletonCopies::Add(Component& copy) {
    DropGone();
    // A copy made by Get may already have added itself in OnCreate.
    if (std::find(copies_.begin(), copies_.end(), &copy) != copies_.end()) return;
    if (!copies_.empty()) CustomDebug::LogWarning("More than one awake of SingletonSceneComponent {}", copy.Type().Name);
    copies_.push_back(copy);
}

void SingletonCopies::Remove(Component& copy) {
    std::erase(copies_, &copy);
    // Must run before the flag is set, as on a changed stage it would clear it again.
    DropGone();
    if (copies_.empty()) released_ = true;
}

Component* SingletonCopies::Get(const TypeInfo* create) {
    DropGone();
    if (!copies_.empty()) return copies_.front().Get();
    if (!create || released_) return nullptr;

    constexpr std::string_view rootName = "AutoSingletons";
    Stage& stage = Stage::Current();
    SceneObject* root = stage.Find(rootName);
    if (!root) {
        root = &stage.Create(std::string(rootName));
        stage.Keep(*root);
    }
    Component& created = stage.Create(std::string(create->Name), root).AddComponent(*create);
    CustomDebug::LogWarning("Create singleton : {}", create->Name);
    Add(created);  // by itself, it does so only while the stage plays
    return &created;
}

}  // namespace city::detail
