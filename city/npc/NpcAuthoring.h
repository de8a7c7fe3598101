#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/npc/Components.h"

// What a character's body is baked from: content/City/Characters has the templates.
namespace city {

// Makes its object the body of a character. It also needs a PhysicsShapeAuthoring and a PhysicsBodyAuthoring.
class NpcPhysicsShapeAuthoring : public Component {
public:
    float circleColliderRadius = 0.5f;   // in which bullets and cars find it
    float runningSpeed = 4;              // m/s
    uint32_t groundCastLayer = 1;        // the collision categories of ground
    Ref<SceneObject> groundCasterPoint;  // below it, a few centimetres above the sole: what a ray starts in, it does not hit
};

// Beside it: an officer, who fights the player and the band.
class PoliceEntityNpcAuthoring : public Component {};

// Says which body the characters of a kind get.
class NpcEntityPrefabAuthoring : public Component {
public:
    NpcEntityShapeType shapeType = NpcEntityShapeType::Player;
    Ref<NpcPhysicsShapeAuthoring> physicsShapePrefab;
};

class NpcGroundConfigAuthoring : public RecordConfig<NpcGroundConfigReference, NpcGroundConfig> {};

}  // namespace city
