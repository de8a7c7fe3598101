/*
 * Searches the scene of one place and puts copies into it. A place is found through the services
 * of an object's scene, so objects in the same scene share it. The searches walk the scene's tree
 * from its roots and see active objects only.
 */
#include "engine/net/NetworkPlace.h"

#include "engine/net/objects/Session.h"
#include "engine/scene/Describe.h"

namespace engine {

COMPONENT(NetworkPlace) {}

namespace {

template <typename Condition>
void Collect(std::span<SceneObject* const> objects, const Condition& fits, size_t most, std::vector<SceneObject*>& found) {
    // A parent comes before its children, and an inactive object hides its whole branch. The size
    // is tested before each object, so with a limit of 1 the walk ends soon after the first match.
    for (SceneObject* object : objects) {
        if (found.size() == most) return;
        if (!object->IsActiveInHierarchy()) continue;
        if (fits(*object)) found.push_back(object);
        Collect(object->Children(), fits, most, found);
    }
}

template <typename Condition>
SceneObject* FirstIn(const Scene& scene, const Condition& fits) {
    std::vector<SceneObject*> found;
    Collect(scene.Roots(), fits, 1, found);
    return found.empty() ? nullptr : found.front();
}

}  // namespace

NetworkPlace* NetworkPlace::Of(const SceneObject& object) {
    return object.GetScene() ? object.GetScene()->GetServices().Find<NetworkPlace>() : nullptr;
}

SceneObject* NetworkPlace::Find(std::string_view name) const {
    // The object that carries the place is left out, so a place never finds itself by name.
    return FirstIn(GetScene(), [&](const SceneObject& object) { return object.Name() == name && &object != &Owner(); });
}

SceneObject* NetworkPlace::FindWithTag(std::string_view tag) const {
    return FirstIn(GetScene(), [&](const SceneObject& object) { return object.Tag() == tag; });
}

std::vector<SceneObject*> NetworkPlace::FindAllWithTag(std::string_view tag) const {
    std::vector<SceneObject*> found;
    const auto hasTag = [&](const SceneObject& object) { return object.Tag() == tag; };
    Collect(GetScene().Roots(), hasTag, SIZE_MAX, found);
    return found;
}

SceneObject& NetworkPlace::Copy(const SceneObject& original, const Vec3& position, const Quat& rotation) const {
    SceneObject& copy = net::Session::Current().SleepingCopy(original, position, rotation);
    // The move comes before the return, so the caller gets a copy that already belongs to this
    // place.
    GetStage().MoveToScene(copy, GetScene());
    return copy;
}

}  // namespace engine
