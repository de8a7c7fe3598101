#pragma once

#include "city/City.h"
#include "engine/entities/Component.h"
#include "engine/scene/SceneObject.h"

// A loop of points, and an entity that goes round it without turning.
namespace city {

class SimpleRoute : public Component {
public:
    bool showRoute = false;  // on the layer "debug"
    Color routeColor{1, 1, 1, 1};
    std::vector<Ref<SceneObject>> points;

    std::vector<Vec3> Points() const;  // in the world; those that are gone are left out
    void OnFrame() override;
};

class SimpleRouteFollowerAuthoring : public Component {
public:
    Ref<SimpleRoute> route;
    bool hybridEntity = false;  // the scene object follows its entity; it must lie outside the SubScene
    bool shouldFollow = true;
    float movementSpeed = 4;
    float achieveDistance = 0.1f;
};

struct SimpleRouteElement : BufferElement {
    Vec3 Position{0, 0, 0};
};
struct SimpleRouteFollowerComponent {
    int NodeIndex = 0;  // of the point that it heads for
};
struct SimpleRouteFollowerSettingsComponent {
    float MovementSpeed = 0;
    float AchieveDistance = 0;
};

}  // namespace city
