#pragma once

#include "engine/scene/Stage.h"

namespace engine {

namespace net {
class Session;
}

// One of several worlds on a server: a scene with physics of its own, whose origin is this component's position. A client hears
// only of the place that its player is in, and of what lies in none; it has a counterpart of that one place.
//
// Queries of physics must name an object of the place (QueryFilter::WorldOf). NetworkServer makes and ends places.
class NetworkPlace final : public Component {
public:
    static NetworkPlace* Of(const SceneObject& object);  // null when it lies in none

    Scene& GetScene() const { return *Owner().GetScene(); }
    const Vec3& Origin() const { return Owner().LocalPosition(); }

    // As the stage's, but only in this place.
    SceneObject* Find(std::string_view name) const;
    SceneObject* FindWithTag(std::string_view tag) const;
    std::vector<SceneObject*> FindAllWithTag(std::string_view tag) const;
    template <typename T>
    std::vector<T*> FindAll() const {
        std::vector<T*> found;
        for (const SceneObject* root : GetScene().Roots())
            std::ranges::copy(root->GetAllInChildren<T>(), std::back_inserter(found));
        return found;
    }

    // A plain copy that goes with the place, and that only this peer has: an effect, a preview.
    SceneObject& Copy(const SceneObject& original, const Vec3& position, const Quat& rotation = Identity) const;

private:
    friend class net::Session;
    uint32_t id_ = 0;
};

}  // namespace engine
