#include "engine/baking/SubScene.h"

#include "engine/scene/Describe.h"

namespace engine {

COMPONENT(SubScene) {}

bool SubScene::Holds(const SceneObject& object) { return object.Parent() && object.Parent()->GetInParents<SubScene>(); }

}  // namespace engine
