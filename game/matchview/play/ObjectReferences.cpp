#include "engine/scene/Describe.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// For designers: which objects of a map belong to which kind of character. It does nothing.
class ObjectReferences final : public Component {
public:
    std::vector<Ref<SceneObject>> firstPersonObjects, thirdPersonObjects, shooterObjects, meleeObjects, removeObjects,
        shadowCasterObjects;
    std::vector<Ref<ObjectReferences>> nestedReferences;
    std::vector<Ref<SceneObject>> firstPersonDoors, thirdPersonDoors, detailedCarControllerObjects,
        standardCarControllerObjects, helicopterSystemObjects;
    Ref<SceneObject> eventSystem;
    std::vector<Ref<SceneObject>> missingScripts;
};
COMPONENT(ObjectReferences) {
    using T = ObjectReferences;
    field("firstPersonObjects", &T::firstPersonObjects);
    field("thirdPersonObjects", &T::thirdPersonObjects);
    field("shooterObjects", &T::shooterObjects);
    field("meleeObjects", &T::meleeObjects);
    field("removeObjects", &T::removeObjects);
    field("shadowCasterObjects", &T::shadowCasterObjects);
    field("nestedReferences", &T::nestedReferences);
    field("firstPersonDoors", &T::firstPersonDoors);
    field("thirdPersonDoors", &T::thirdPersonDoors);
    field("detailedCarControllerObjects", &T::detailedCarControllerObjects);
    field("standardCarControllerObjects", &T::standardCarControllerObjects);
    field("helicopterSystemObjects", &T::helicopterSystemObjects);
    field("eventSystem", &T::eventSystem);
    field("missingScripts", &T::missingScripts);
}

}  // namespace game
