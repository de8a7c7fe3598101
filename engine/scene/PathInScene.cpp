/*
 * Writes the path of an object and finds objects by path or id. PathOf climbs through the parents
 * up to the scene, and FollowPath walks down from the roots. Both take the name of a step from
 * NameAmong, so that a written path leads back to its object.
 */
#include "engine/scene/PathInScene.h"

#include "engine/scene/Stage.h"

#include <algorithm>

#include <fmt/format.h>

namespace engine {

namespace {

// Siblings "Street", "Street" and "Street#2" become "Street", "Street#2" and "Street#2#1", so no
// two share a name.
std::string NameAmong(std::span<SceneObject* const> siblings, const SceneObject& object) {
    const auto before = std::ranges::count(siblings.first(object.SiblingIndex()), object.Name(), &SceneObject::Name);
    // A name with a number sign always gets its number: it could be taken for that of a later sibling.
    const bool isPlain = before == 0 && object.Name().find('#') == std::string::npos;
    return isPlain ? object.Name() : fmt::format("{}#{}", object.Name(), before + 1);
}

std::string PathOf(const SceneObject& object) {
    const SceneObject* parent = object.Parent();
    // A template's root is named alone, before any scene is asked for, so paths inside a template
    // start with its name.
    if (!parent && object.IsTemplate()) return object.Name();
    return parent ? fmt::format("{}/{}", PathOf(*parent), NameAmong(parent->Children(), object))
                  : fmt::format("{}/{}", object.GetScene()->Name(), NameAmong(object.GetScene()->Roots(), object));
}

// The deepest object whose path the text begins with. Of siblings the longest name counts: "Street 10", not "Street 1".
SceneObject* FollowPath(std::span<SceneObject* const> siblings, std::string_view text) {
    SceneObject* found = nullptr;
    size_t length = 0;
    for (SceneObject* object : siblings) {
        // A cheap test first: the full name begins with the plain one, and NameAmong has to count
        // siblings.
        if (!text.starts_with(object->Name())) continue;
        const std::string name = NameAmong(siblings, *object);
        // For "Street#2/Lamp" the first "Street" matches with 6 characters, then "Street#2"
        // replaces it with 8. The test for null lets an empty name be the first match, though its
        // length equals the initial 0.
        if (!text.starts_with(name) || name.size() < length || (found != nullptr && name.size() == length)) continue;
        found = object;
        length = name.size();
    }
    if (!found || text.size() <= length || text[length] != '/') return found;
    SceneObject* below = FollowPath(found->Children(), text.substr(length + 1));
    return below ? below : found;
}

const SceneObject* FindById(const SceneObject& object, int instanceId) {
    // The id of a component also counts, and stands for the object that has it.
    const auto has = [=](const Object* one) { return one->InstanceId() == instanceId; };
    if (has(&object) || std::ranges::any_of(object.Components(), has)) return &object;
    for (const SceneObject* child : object.Children()) {
        if (const SceneObject* found = FindById(*child, instanceId)) return found;
    }
    return nullptr;
}

}  // namespace

std::string PathInScene(const Object& target) {
    const auto* component = dynamic_cast<const Component*>(&target);
    // The cast to a reference throws std::bad_cast for an Object that is neither a component nor a
    // scene object.
    return PathOf(component ? component->Owner() : dynamic_cast<const SceneObject&>(target));
}

SceneObject* FindMentioned(const Scene& scene, std::string_view text) {
    const std::string start = scene.Name() + "/";
    const size_t at = text.find(start);
    return at == std::string_view::npos ? nullptr : FollowPath(scene.Roots(), text.substr(at + start.size()));
}

std::string PathInScene(int instanceId) {
    for (const auto& scene : Stage::Current().Scenes()) {
        for (const SceneObject* root : scene->Roots()) {
            if (const SceneObject* found = FindById(*root, instanceId)) return PathOf(*found);
        }
    }
    return "none";
}

}  // namespace engine
