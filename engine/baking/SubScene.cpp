/*
 * Tells which objects lie below a SubScene, and destroys those objects after baking, except the
 * ones that carry nothing but a component that outlives it.
 */
#include "engine/baking/SubScene.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(SubScene) {}

bool SubScene::Holds(const SceneObject& object) { return object.Parent() && object.Parent()->GetInParents<SubScene>(); }

void SubScene::DestroyBaked() {
    // A copy, since SetParent below changes the children.
    std::vector<SceneObject*> baked(Owner().Children().begin(), Owner().Children().end());
    for (OutlivesBaking* part : Owner().GetAllInChildren<OutlivesBaking>()) {
        const auto& component = dynamic_cast<Component&>(*part);
        SceneObject& object = component.Owner();
        if (object.Components().size() > 1 || object.ChildCount() > 0) {
            Log::Warning("{}: its {} goes before it can work, together with what became entities. Give it an object of its own",
                         PathInScene(object), component.Type().Name);
            continue;
        }
        // Lifts the object out of any parent that is about to be destroyed. The erase matters only
        // for direct children.
        object.SetParent(&Owner());
        std::erase(baked, &object);
    }
    GetStage().DestroyUnborn(baked);
}

}  // namespace engine
