#include "city/editor/view/EditHistory.h"

#include <ranges>

namespace city {

void EditHistory::Remember(SceneText scene) {
    constexpr size_t MostBytes = 256 << 20;
    ForgetUndone(scene);
    Add(before_, std::move(scene));
    size_t bytes = 0, kept = 0;
    while (kept < before_.size() && (kept < 1 || bytes < MostBytes)) bytes += before_[before_.size() - ++kept].Bytes;
    before_.erase(before_.begin(), before_.end() - static_cast<ptrdiff_t>(kept));
}

void EditHistory::RememberTurn(TurnedObject before) { before_.back().Turned = std::move(before); }

std::optional<SceneText> EditHistory::FindWith(const TurnedObject& object) const {
    constexpr float Alike = 0.99999f;  // the cosine of half an angle
    for (const Version& version : before_ | std::views::reverse) {
        if (!version.Turned || version.Turned->Path != object.Path) return std::nullopt;
        if (std::abs(glm::dot(version.Turned->Rotation, object.Rotation)) > Alike) return version.Scene;
    }
    return std::nullopt;
}

// It can be done again until something else has changed, whatever was only looked at or refused meanwhile.
void EditHistory::ForgetUndone(const SceneText& now) {
    if (!after_.empty() && now != reached_) after_.clear();
}

std::optional<SceneText> EditHistory::GiveUp() {
    if (before_.empty()) return std::nullopt;
    return TakeLast(before_).Scene;
}

void EditHistory::Add(Versions& versions, SceneText scene, std::optional<TurnedObject> turned) {
    const size_t bytes = versions.empty() ? scene.Size() : scene.SizeBeside(versions.back().Scene);
    versions.push_back({std::move(scene), bytes, std::move(turned)});
}

EditHistory::Version EditHistory::TakeLast(Versions& versions) {
    Version last = std::move(versions.back());
    versions.pop_back();
    return last;
}

std::optional<SceneText> EditHistory::Step(Versions& from, Versions& to, const SceneText& now) {
    ForgetUndone(now);
    while (!from.empty() && from.back().Scene == now) from.pop_back();  // changes that came to nothing
    if (from.empty()) return std::nullopt;
    Version last = TakeLast(from);
    Add(to, now, std::move(last.Turned));
    return std::move(last.Scene);
}

}  // namespace city
