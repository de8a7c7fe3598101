#pragma once

#include "engine/scene/SceneObject.h"
#include "game/world/Visitors.h"

namespace engine {
class NetworkPlace;
struct SolidBounds;
}  // namespace engine

namespace game {

class WorldLabel;

// A piece of ground that one player can build on. Its trigger, a box, says how large it is: keep it unturned.
class PropertyArea final : public Component {
public:
    Ref<WorldLabel> sign;
    Ref<SceneObject> border;  // its meshes take another colour where the ground is the local player's own
    int32_t ownerId = 0;      // on the server, the account that has it; 0: nobody

    // Those of an instance, in the order of their objects. Server and clients number them alike.
    static std::vector<PropertyArea*> properties(const NetworkPlace& place);

    bool Contains(const Vec3& point) const;
    SolidBounds Bounds() const;
    float DistanceTo(const Vec3& point) const;  // m along the ground; 0 inside
    void ShowAsOwn();
    void ShowWords(bool areShown) const;  // on its sign

    void OnTriggerEnter(Collider& other) override;
    void OnTriggerExit(Collider& other) override;
    void OnFrame() override;

private:
    bool Touches(const SolidBounds& bounds) const;

    Visitors visitors_;
};

}  // namespace game
