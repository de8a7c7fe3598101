#pragma once

#include "engine/scene/Component.h"

namespace engine {

// The objects below this one exist only to become entities: they are destroyed once the scene is baked. Objects elsewhere are
// baked too, and stay.
class SubScene : public Component {
public:
    static bool Holds(const SceneObject& object);
    void DestroyBaked();
};

// Of a component that works while the game plays: below a SubScene its object stays, if it has nothing else on it or below it.
struct OutlivesBaking {
    virtual ~OutlivesBaking() = default;
};

}  // namespace engine
