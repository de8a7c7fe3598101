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

void EditHistory::RememberMove(MovedObject before) { before_.back().Moved = std::move(before); }

std::optional<SceneText> EditHistory::FindWith(const MovedObject& object) const {
    constexpr float Near = 2.5f, ShareOfDrag = 0.25f,
                    Exactly = 0.01f;  // metres, or less after a short drag; metres and degrees
    float turn = object.Turn;
    std::optional<float> reach;
    for (const auto& [scene, bytes, moved] : before_ | std::views::reverse) {
        if (!moved || moved->Path != object.Path) return std::nullopt;
        turn += moved->Turn;
        const float metres = Distance(moved->Position, object.Position);
        if (!reach) reach = std::min(metres * ShareOfDrag, Near) + Exactly;
        if (metres < *reach && std::abs(std::remainder(turn, 360.0f)) < Exactly) return scene;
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

void EditHistory::Add(Versions& versions, SceneText scene, std::optional<MovedObject> moved) {
    const size_t bytes = versions.empty() ? scene.Size() : scene.SizeBeside(versions.back().Scene);
    versions.push_back({std::move(scene), bytes, std::move(moved)});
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
    Add(to, now, std::move(last.Moved));
    return std::move(last.Scene);
}

}  // namespace city
