#include "city/editor/view/EditHistory.h"

namespace city {

void EditHistory::Remember(std::string scene) {
    constexpr size_t MostBytes = 256 << 20;
    after_.clear();
    before_.push_back(std::move(scene));
    size_t bytes = 0, kept = 0;
    while (kept < before_.size() && (kept < 1 || bytes < MostBytes)) bytes += before_[before_.size() - ++kept].size();
    before_.erase(before_.begin(), before_.end() - static_cast<ptrdiff_t>(kept));
}

std::optional<std::string> EditHistory::GiveUp() {
    if (before_.empty()) return std::nullopt;
    std::string scene = std::move(before_.back());
    before_.pop_back();
    return scene;
}

std::optional<std::string> EditHistory::Step(Scenes& from, Scenes& to, const std::string& now) {
    while (!from.empty() && from.back() == now) from.pop_back();  // changes that came to nothing
    if (from.empty()) return std::nullopt;
    std::string scene = std::move(from.back());
    from.pop_back();
    to.push_back(now);
    return scene;
}

}  // namespace city
