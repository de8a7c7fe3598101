/*
 * Shows the first model with the given name and hides the others. An empty list counts as found;
 * if no name fits, all models are hidden and the result is false.
 */
#include "city/core/PedestrianRagdoll.h"

#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PedestrianRagdoll) {
    field("modelLst", &PedestrianRagdoll::modelLst).Help("One for each skin, and named like it; none: it has one look");
}

bool PedestrianRagdoll::ActiveModel(std::string_view name) {
    bool isFound = modelLst.empty();
    for (const Ref<SceneObject>& model : modelLst) {
        if (!model) continue;
        const bool fits = !isFound && model->Name() == name;
        model->SetActive(fits);
        isFound |= fits;
    }
    return isFound;
}

}  // namespace city
