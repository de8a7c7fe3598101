#include "city/demos/tools/SceneTools.h"

#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Joint.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(MeshRendererInfoDebug) {
    using T = MeshRendererInfoDebug;
    field("searchInChild", &T::searchInChild).Help("The first one of the object, or below it");
    field("meshRenderer", &T::meshRenderer).ShowIf("!searchInChild");
}
COMPONENT(RemoveRagdollHelper) {}
COMPONENT(SortHelper) {
    using T = SortHelper;
    field("matchText", &T::matchText).Help("A part of the names");
    field("worldSearch", &T::worldSearch);
    field("parentShouldBeNull", &T::parentShouldBeNull).Help("Only those that lie below nothing");
    field("searchInParent", &T::searchInParent).ShowIf("!worldSearch");
    field("moveToParent", &T::moveToParent);
}
EDIT_ACTION(MeshRendererInfoDebug, "Show info", &MeshRendererInfoDebug::ShowInfo);
EDIT_ACTION(RemoveRagdollHelper, "Remove the ragdoll", &RemoveRagdollHelper::Remove);
EDIT_ACTION(SortHelper, "Launch", [](SortHelper& helper) { helper.Launch(); });

void MeshRendererInfoDebug::ShowInfo() {
    const MeshRenderer* renderer = searchInChild ? Owner().GetInChildren<MeshRenderer>() : meshRenderer.Get();
    if (!renderer) return Log::Information("MeshRenderer not found");
    const auto text = [](const Vec3& value) { return fmt::format("({:.2f}, {:.2f}, {:.2f})", value.x, value.y, value.z); };
    const MeshBounds bounds = renderer->Bounds();
    Log::Information("size = {}", text(bounds.Size));
    Log::Information("bounds = Center: {}, Extents: {}", text(bounds.Center), text(bounds.Size / 2.0f));
}

// A body goes after all that holds on to it.
void RemoveRagdollHelper::Remove() {
    for (Joint* joint : Owner().GetAllInChildren<Joint>()) DestroyNow(joint);
    const auto removeBelow = [&]<typename T>(std::type_identity<T>) {
        for (T* part : Owner().GetAllInChildren<T>())
            if (&part->Owner() != &Owner()) DestroyNow(part);
    };
    removeBelow(std::type_identity<Collider>());
    removeBelow(std::type_identity<RigidBody>());
    Destroy(this);
}

std::vector<SceneObject*> SortHelper::Launch() {
    const bool isBlank = std::ranges::all_of(matchText, [](unsigned char letter) { return std::isspace(letter); });
    if (isBlank || (!worldSearch && !searchInParent)) return {};
    if (!moveToParent) moveToParent = Owner();

    std::vector<SceneObject*> found;
    const auto search = [&](const auto& self, SceneObject& object) -> void {
        const bool fits = object.Name().find(matchText) != std::string::npos && (!parentShouldBeNull || !object.Parent());
        if (fits && &object != moveToParent.Get()) found.push_back(&object);
        for (SceneObject* child : object.Children()) self(self, *child);
    };
    if (worldSearch) {
        for (const auto& scene : GetStage().Scenes())
            for (SceneObject* root : scene->Roots()) search(search, *root);
    } else {
        search(search, *searchInParent);
    }
    std::string names;
    for (const SceneObject* object : found) names += (names.empty() ? "" : ", ") + std::string(object->Name());
    Log::Information("{} found{}{}", found.size(), names.empty() ? "" : ": ", names);
    return found;
}

}  // namespace city
