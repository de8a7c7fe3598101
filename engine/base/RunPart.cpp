/*
 * Collects the run part types in one sorted list as their static objects are constructed.
 */
#include "engine/base/RunPart.h"

#include <algorithm>

namespace engine {

namespace {

std::vector<const RunPartType*>& Types() {
    // Made on first use, since types register during static initialization, in whatever order
    // their files come.
    static std::vector<const RunPartType*> types;
    return types;
}

}  // namespace

RunPartType::RunPartType(int order, std::string_view name, std::string_view help, std::unique_ptr<RunPart> (*make)())
    : Order(order), Name(name), Help(help), Make(make) {
    const auto rank = [](const RunPartType* type) { return std::pair(type->Order, type->Name); };
    Types().insert(std::ranges::upper_bound(Types(), rank(this), {}, rank), this);
}

// A later registration may move the list and leave this span dangling.
std::span<const RunPartType* const> RunPartType::All() { return Types(); }

}  // namespace engine
