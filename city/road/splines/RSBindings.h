#pragma once

#include "city/road/RoadSegmentCreator.h"
#include "city/road/splines/RoadObjects.h"

#include <map>

namespace city {

// On a segment that was made from an outside object. It finds that object again after the tool's layout was read anew.
class RSSceneBinding : public Component {
public:
    Ref<SceneObject> SelectedSceneObject;
    bool lockAutoRecreation = false;  // it was changed by hand, and a conversion leaves it alone
    RSGenType rsGenType = RSGenType::Default;
    std::string bindingName;
    int bindingHash = 0;
    bool hasOpenDeadEnds = false;  // earlier versions locked them

    RoadSegmentCreator* Creator() const { return Owner().Get<RoadSegmentCreator>(); }
    bool HasSceneObject() const { return static_cast<bool>(SelectedSceneObject); }
    bool SplineRoad() const { return rsGenType == RSGenType::SplineRoad; }
    void SetBinding(SceneObject& object, int hash);
    void Rebind();
    // When they find nothing, the binding stays as it was.
    bool RestoreSceneObject(const std::map<int, IRoadObject*>& objects, bool allowByName);
    bool RestoreSceneObjectByName();
    void UpdateSegment();  // a new segment takes the place of this one
    void OpenDeadEnds();   // once: streets may go on from there, and what a designer locks later stays so
};

// On a segment that stands for a custom piece of the outside tool: for all that are named like `BindSourcePrefab`.
class RSPrefabBinding : public Component {
public:
    Ref<SceneObject> BindSourcePrefab;
    bool LockAutoRecreation = false;  // of the segments that are copied from it
    Ref<SceneObject> SelectedSceneObject;
    std::string ScriptBindingType;  // the component by which Find knows the tool's pieces
    std::vector<Ref<SceneObject>> BindPrefabs;

    RoadSegmentCreator* Creator() const { return Owner().Get<RoadSegmentCreator>(); }
    bool FindAvailable() const { return !ScriptBindingType.empty(); }
    bool Found() const { return !BindPrefabs.empty(); }
    bool BindAvailable() const { return static_cast<bool>(SelectedSceneObject); }
    void Find();
    void Bind();  // to the selected object
    // Without a source, the segment's own name counts.
    const std::string& PieceName() const { return BindSourcePrefab ? BindSourcePrefab->Name() : Name(); }
};

}  // namespace city
