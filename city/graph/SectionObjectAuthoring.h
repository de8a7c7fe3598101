#pragma once

#include "city/graph/BakingRecords.h"
#include "engine/scene/Component.h"

namespace engine {
class Baker;
}

namespace city {

// Lets an object come and go with a section of the roads. Without it, an object is always there.
class SectionObjectAuthoring : public Component {
public:
    SectionObjectType sectionObjectType = SectionObjectType::AttachToClosest;
    bool includeChilds = true;
    Ref<SceneObject> customSectionObject;
};

// Those of an object and of all objects below it.
std::vector<Entity> EntitiesOfTree(Baker& baker, const SceneObject& root);

}  // namespace city
