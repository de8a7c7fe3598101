/*
 * Ties segments to the objects of the outside road tool, and describes both kinds of binding to
 * the editor. A scene binding keeps a position hash and a name beside its reference, so that a
 * lost object can be looked up by either. A prefab binding gathers candidate pieces by component
 * type and takes the selected object as its source.
 */
#include "city/road/splines/RSBindings.h"

#include "city/road/splines/RSGeneratorBase.h"
#include "city/utility/ObjectUtils.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"

namespace city {

COMPONENT(RSSceneBinding) {
    field("SelectedSceneObject", &RSSceneBinding::SelectedSceneObject);
    field("lockAutoRecreation", &RSSceneBinding::lockAutoRecreation);
    field("rsGenType", &RSSceneBinding::rsGenType);
    field("bindingName", &RSSceneBinding::bindingName);
    field("bindingHash", &RSSceneBinding::bindingHash).Hidden();
    field("hasOpenDeadEnds", &RSSceneBinding::hasOpenDeadEnds).Hidden();
}
EDIT_ACTION(RSSceneBinding, "Convert again", &RSSceneBinding::UpdateSegment);

COMPONENT(RSPrefabBinding) {
    field("BindSourcePrefab", &RSPrefabBinding::BindSourcePrefab);
    field("LockAutoRecreation", &RSPrefabBinding::LockAutoRecreation);
    field("SelectedSceneObject", &RSPrefabBinding::SelectedSceneObject);
    field("ScriptBindingType", &RSPrefabBinding::ScriptBindingType);
    field("BindPrefabs", &RSPrefabBinding::BindPrefabs);
}
EDIT_ACTION(RSPrefabBinding, "Find pieces", &RSPrefabBinding::Find, &RSPrefabBinding::FindAvailable);
EDIT_ACTION(RSPrefabBinding, "Bind", &RSPrefabBinding::Bind, &RSPrefabBinding::BindAvailable);

void RSSceneBinding::SetBinding(SceneObject& object, int hash) {
    SelectedSceneObject = object;
    bindingHash = hash;
    Rebind();
}

void RSSceneBinding::Rebind() {
    if (SelectedSceneObject) bindingName = SelectedSceneObject->Name();
}

// The hash decides first, and the name is tried only when no object has that hash. The map holds
// one object per hash, so a caller has to treat shared hashes separately.
bool RSSceneBinding::RestoreSceneObject(const std::map<int, IRoadObject*>& objects, bool allowByName) {
    const auto found = objects.find(bindingHash);
    if (found == objects.end()) return allowByName && RestoreSceneObjectByName();
    SelectedSceneObject = found->second->RoadObject();
    return true;
}

// Only among the tool's objects: a segment has the name of its source.
bool RSSceneBinding::RestoreSceneObjectByName() {
    const std::vector<IRoadObject*> objects = GetStage().FindAll<IRoadObject>();
    const auto found = std::ranges::find(objects, bindingName, &IRoadObject::RoadName);
    // Without the check for an empty name, a binding that never got one would match the first
    // nameless object. Among objects of equal name the first wins.
    if (bindingName.empty() || found == objects.end()) return false;
    SelectedSceneObject = (*found)->RoadObject();
    return true;
}

void RSSceneBinding::UpdateSegment() {
    // The generator destroys the listed segment this binding sits on, so nothing here may touch a
    // member after the call.
    if (auto* generator = GetStage().FindFirst<RSGeneratorBase>()) generator->Generate(this);
}

void RSSceneBinding::OpenDeadEnds() {
    // The exchange sets the flag on the first call, which makes each later call return at once.
    // Nodes that already have a path to another segment stay locked.
    if (std::exchange(hasOpenDeadEnds, true) || !Creator()) return;
    for (TrafficNode* node : Creator()->Arms()) {
        if (!node->lockPathAutoCreation || node->GetAnyPath(/*external=*/true)) continue;
        node->lockPathAutoCreation = false;
        node->hasLostStreet = true;
    }
}

void RSPrefabBinding::Find() {
    const TypeInfo* type = TypeHelper::ByName(ScriptBindingType);
    if (!type) return Log::Information("RoadSegmentPrefabBinding. Type '{}' not found.", ScriptBindingType);
    // Cleared only once the type is known, so a mistyped name leaves the earlier list in place.
    BindPrefabs.clear();
    for (const Component* piece : ObjectUtils::FindObjectsOfType(*type)) BindPrefabs.push_back(piece->Owner());
}

void RSPrefabBinding::Bind() {
    // This changes what PieceName gives, and with it the pieces that a conversion copies this
    // segment for.
    if (BindAvailable()) BindSourcePrefab = SelectedSceneObject;
}

}  // namespace city
