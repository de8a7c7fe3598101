/*
 * Helpers for the object tree, chiefly a lookup by path that walks down from a root one name at a
 * time and can create what is missing.
 */
#include "city/utility/TransformExtensions.h"

#include "engine/scene/DestroyChildren.h"
#include "engine/scene/Stage.h"

namespace city::TransformExtensions {

SceneObject* GetChild(SceneObject& root, std::string_view createPath, bool autoCreateDirectory) {
    constexpr std::string_view blanks = " \t\r\n";
    createPath.remove_prefix(std::min(createPath.find_first_not_of(blanks), createPath.size()));
    // For a path of blanks alone, npos + 1 wraps to 0 and leaves it empty, so the root is
    // returned.
    createPath = createPath.substr(0, createPath.find_last_not_of(blanks) + 1);
    if (createPath.ends_with('/')) createPath.remove_suffix(1);
    if (createPath.starts_with('/')) createPath.remove_prefix(1);

    SceneObject* place = &root;
    while (!createPath.empty()) {
        const auto end = std::min(createPath.find('/'), createPath.size());
        const std::string_view name = createPath.substr(0, end);
        SceneObject* child = place->FindChild(name);
        if (!child && !autoCreateDirectory) return nullptr;
        place = child ? child : &root.GetStage().Create(std::string(name), place);
        // The last name has no slash after it, so the step is capped: for "b", end + 1 is 2 but
        // the size is 1.
        createPath.remove_prefix(std::min(end + 1, createPath.size()));
    }
    return place;
}

void TryToSwitchActiveState(SceneObject& target, bool newState) {
    if (target.IsActive() != newState) target.SetActive(newState);
}

void ClearChilds(SceneObject* parent) {
    if (parent) DestroyChildrenNow(*parent);
}

bool IsChild(const SceneObject* parent, const SceneObject* childObject) {
    return parent && childObject && childObject->IsBelow(*parent);
}

}  // namespace city::TransformExtensions
