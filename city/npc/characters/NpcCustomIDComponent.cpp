#include "city/npc/NpcBehaviour.h"
#include "engine/scene/Describe.h"

namespace city {

// An id beside those of NpcId. It must stand above whatever else on its object has one.
class NpcCustomIDComponent : public Component, public INpcIDProvider {
public:
    std::string id;

    std::string ID() const override { return id; }
};
COMPONENT(NpcCustomIDComponent) { field("id", &NpcCustomIDComponent::id).Help("As in the factories"); }

}  // namespace city
