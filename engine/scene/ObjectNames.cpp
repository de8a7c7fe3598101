/*
 * Interns names in a set whose elements count their users: Take finds or inserts a text and raises
 * its count, GiveBack erases it at zero.
 */
#include "engine/scene/ObjectNames.h"

#include <cstdint>
#include <unordered_set>

namespace engine::ObjectNames {

namespace {

struct SharedName : std::string {
    explicit SharedName(std::string&& name) : std::string(std::move(name)) {}
    mutable uint32_t Objects = 0;
};

auto& All() {
    // Outlives every static object.
    static auto& names = *new std::unordered_set<SharedName, std::hash<std::string>, std::equal_to<std::string>>;
    return names;
}

}  // namespace

const std::string* Take(std::string name) { return Take(&*All().insert(SharedName(std::move(name))).first); }

const std::string* Take(const std::string* name) {
    // The cast holds just for pointers into the set, so a string of the caller's own must not come
    // here.
    ++static_cast<const SharedName*>(name)->Objects;
    return name;
}

void GiveBack(const std::string* name) {
    const auto& shared = *static_cast<const SharedName*>(name);
    if (--shared.Objects == 0) All().erase(shared);
}

}  // namespace engine::ObjectNames
