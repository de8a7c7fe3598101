#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <string>
#include <vector>

namespace engine {
class MeshRenderer;
}

// Small helps for who prepares a scene in the editing view. Each does its one thing at the press of a button.
namespace city {

// Tells how large a mesh is in the world.
class MeshRendererInfoDebug : public Component {
public:
    bool searchInChild = true;  // the first one of the object, or below it
    Ref<MeshRenderer> meshRenderer;

    void ShowInfo();
};

// Makes a plain figure of one with a ragdoll, and goes.
class RemoveRagdollHelper : public Component {
public:
    void Remove();
};

// Finds objects by a part of their names.
class SortHelper : public Component {
public:
    std::string matchText;
    bool worldSearch = true;  // in all loaded scenes, or else below searchInParent
    bool parentShouldBeNull = true;
    Ref<SceneObject> searchInParent;
    Ref<SceneObject> moveToParent;  // is never found itself; none: the own object

    std::vector<SceneObject*> Launch();
};

}  // namespace city
