/*
 * Gathers leftover objects from the stage into one list and only then returns them to the pool, so
 * the search is over before anything is taken away. A component on an effect keeps that effect out
 * of the list.
 */
#include "game/match/rounds/SceneCleanup.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/Stage.h"
#include "game/character/TrajectoryObject.h"

namespace game {

// An effect that belongs to the scene, such as the smoke of a chimney.
class MPPersistantSceneObject final : public Component {
public:
    bool autoAddToChildren = false;

    void OnCreate() override {
        if (!autoAddToChildren) return;
        // The loop runs over a copy of the list. An added component has autoAddToChildren false,
        // so the marking stops one level down.
        for (SceneObject* child : std::vector(Owner().Children().begin(), Owner().Children().end())) {
            if (!child->Get<MPPersistantSceneObject>()) child->Add<MPPersistantSceneObject>();
        }
    }
};
COMPONENT(MPPersistantSceneObject) {
    field("autoAddToChildren", &MPPersistantSceneObject::autoAddToChildren).Help("The same for the objects right below it");
}

namespace {

// What lies below an effect goes with it.
void CollectEffects(std::span<SceneObject* const> objects, int layer, std::vector<Ref<SceneObject>>& found) {
    for (SceneObject* object : objects) {
        if (!object->IsActive()) continue;
        // A marked object stays, but the search still goes on below it, so unmarked effects there
        // are collected.
        const bool isEffect = object->Layer() == layer && !object->Get<MPPersistantSceneObject>();
        if (isEffect) found.emplace_back(object);
        else CollectEffects(object->Children(), layer, found);
    }
}

}  // namespace

void CleanScene() {
    std::vector<Ref<SceneObject>> left;
    for (const TrajectoryObject* flying : Stage::Current().FindAll<TrajectoryObject>()) left.emplace_back(flying->Owner());
    for (const auto& scene : Stage::Current().Scenes()) CollectEffects(scene->Roots(), Layers::IndexOf("VisualEffect"), left);
    // A Ref may be empty by now if an earlier return destroyed its object.
    for (const Ref<SceneObject>& object : left) {
        if (object) ObjectPoolHelper::ReturnToPool(*object);
    }
}

}  // namespace game
