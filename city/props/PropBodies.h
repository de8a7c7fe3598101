#pragma once

#include "city/City.h"
#include "engine/entities/Component.h"
#include "engine/physics/Solid.h"
#include "engine/scene/SceneObject.h"

#include <vector>

namespace engine {
class EntityManager;
class RigidBody;
}  // namespace engine

namespace city {

class PropsAuthoring;

// The cars of the hybrid world are scene objects, and meet no entity. So each prop has a body there, too, which sleeps until it
// is touched. The entity follows the one that falls, and the body is put back with its entity.
class PropBodies : public Component {
public:
    void Add(const PropsAuthoring& prop);

    void OnStart() override;
    void OnFrame() override;

private:
    struct Body {
        Ref<RigidBody> Of;
        RigidTransform Place;  // where it stands
        Entity Prop;           // that has fallen; null while it stands
    };
    void StandUp(Body& body, EntityManager& entities) const;

    std::vector<Body> bodies_;
};

}  // namespace city
