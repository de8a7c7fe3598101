#include "city/editor/view/EditHistory.h"

namespace city {

void EditHistory::Remember(SceneText scene) {
    constexpr size_t MostBytes = 256 << 20;
    ForgetUndone(scene);
    Add(before_, std::move(scene));
    size_t bytes = 0, kept = 0;
    while (kept < before_.size() && (kept < 1 || bytes < MostBytes)) bytes += before_[before_.size() - ++kept].Bytes;
    before_.erase(before_.begin(), before_.end() - static_cast<ptrdiff_t>(kept));
}

// It can be done again until something else has changed, whatever was only looked at or refused meanwhile.
void EditHistory::ForgetUndone(const SceneText& now) {
    if (!after_.empty() && now != reached_) after_.clear();
}

std::optional<SceneText> EditHistory::GiveUp() {
    if (before_.empty()) return std::nullopt;
    return TakeLast(before_);
}

void EditHistory::Add(Versions& versions, SceneText scene) {
    const size_t bytes = versions.empty() ? scene.Size() : scene.SizeBeside(versions.back().Scene);
    versions.push_back({std::move(scene), bytes});
}

SceneText EditHistory::TakeLast(Versions& versions) {
    SceneText scene = std::move(versions.back().Scene);
    versions.pop_back();
    return scene;
}

std::optional<SceneText> EditHistory::Step(Versions& from, Versions& to, const SceneText& now) {
    ForgetUndone(now);
    while (!from.empty() && from.back().Scene == now) from.pop_back();  // changes that came to nothing
    if (from.empty()) return std::nullopt;
    SceneText scene = TakeLast(from);
    Add(to, now);
    return scene;
}

}  // namespace city
