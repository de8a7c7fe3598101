#pragma once

#include "engine/scene/Object.h"

#include <string>
#include <string_view>

namespace engine {

class Scene;
class SceneObject;

// How log lines call an object, or the object of a component: "Town/Roads/Street#2/TrafficNode1", the scene first. A number
// tells it from siblings of its name that come before it. So it is unique, and the same for all who have loaded the scene.
std::string PathInScene(const Object& target);
// The same for what a record knows only by its id. It searches all scenes. "none" when nothing there has the id.
std::string PathInScene(int instanceId);

// The other way round: the object whose path a text mentions, such as a log line. Null when it mentions none.
SceneObject* FindMentioned(const Scene& scene, std::string_view text);

}  // namespace engine
