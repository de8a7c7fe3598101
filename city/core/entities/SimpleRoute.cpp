/*
 * Moves entities round a closed loop of points. Baking copies the places of the route's scene
 * objects into a buffer on the follower, along with its speed and reach. In each fixed step the
 * system then heads straight for the point at NodeIndex and goes on to the next when it is near
 * enough. The route itself draws its loop for debugging.
 */
#include "city/core/SimpleRoute.h"

#include "city/core/CopyTransform.h"
#include "city/core/Groups.h"
#include "engine/baking/Baker.h"
#include "engine/entities/System.h"
#include "engine/render/DebugDraw.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(SimpleRoute) {
    field("showRoute", &SimpleRoute::showRoute).Help("On the layer \"debug\"");
    field("routeColor", &SimpleRoute::routeColor).ShowIf("showRoute");
    field("points", &SimpleRoute::points);
}
COMPONENT(SimpleRouteFollowerAuthoring) {
    using T = SimpleRouteFollowerAuthoring;
    field("route", &T::route);
    field("hybridEntity", &T::hybridEntity).Help("The scene object follows its entity. It must lie outside the SubScene");
    field("shouldFollow", &T::shouldFollow);
    field("movementSpeed", &T::movementSpeed).Range(0, 1000).Unit("m/s");
    field("achieveDistance", &T::achieveDistance).Range(0.001, 100).Unit("m");
}

// Empty entries are left out, so an index here can differ from the one in points.
std::vector<Vec3> SimpleRoute::Points() const {
    std::vector<Vec3> places;
    for (const Ref<SceneObject>& point : points)
        if (point) places.push_back(point->Position());
    return places;
}

void SimpleRoute::OnFrame() {
    if (!showRoute) return;
    const std::vector<Vec3> places = Points();
    // The remainder joins the last point to the first: of 4 places, i = 3 draws from 3 to 0.
    for (size_t i = 0; i < places.size(); ++i) DebugDraw::Line(places[i], places[(i + 1) % places.size()], routeColor);
}

BAKER(SimpleRouteFollowerAuthoring) {
    // Without the follower components the system never finds the entity, so it stays where it is.
    if (!authoring.route || !authoring.shouldFollow) return;
    const Entity self = baker.Self();
    if (authoring.hybridEntity) {
        baker.Add<CopyTransformToSceneObject>(self);
        baker.Add(self, SceneObjectLink{.Object = authoring.Owner()});
    }
    baker.Add(self, ComponentSet::Of<SimpleRouteFollowerComponent, SimpleRouteElement>());
    baker.Add(self, SimpleRouteFollowerSettingsComponent{authoring.movementSpeed, authoring.achieveDistance});
    // Places are copied, not referenced: moving the points after baking does not change this
    // follower's route.
    for (const Vec3& point : authoring.route->Points())
        baker.Entities().Buffer<SimpleRouteElement>(self).Add({.Position = point});
}

struct SimpleRouteFollowerSystem : System {
    Query<LocalTransform, SimpleRouteFollowerComponent, const SimpleRouteFollowerSettingsComponent, const SimpleRouteElement>
        followers_{Required};

    void OnUpdate() override {
        followers_.Parallel([step = Time().Delta](LocalTransform& at, SimpleRouteFollowerComponent& follower,
                                                  const SimpleRouteFollowerSettingsComponent& settings,
                                                  std::span<const SimpleRouteElement> route) {
            if (route.empty()) return;
            // Keeps a NodeIndex beyond the route in range: 5 on a route of 3 points becomes 2.
            const size_t index = static_cast<size_t>(follower.NodeIndex) % route.size();
            const Vec3 way = route[index].Position - at.Position;
            // No step passes the point: a fast follower would jump to and fro across it for ever.
            const float distance = Length(way), stride = std::min(settings.MovementSpeed * step, distance);
            at.Position += NormalizedSafe(way) * stride;
            // The distance is the one before the move. At 10 m/s and a step of 0.02 s the reach is
            // 0.2 m: from 0.15 m away the stride is cut to 0.15, equals the distance, and the next
            // point is due even if AchieveDistance is smaller.
            if (distance < settings.AchieveDistance || stride == distance)
                follower.NodeIndex = static_cast<int>((index + 1) % route.size());
        });
    }
};
SYSTEM(SimpleRouteFollowerSystem).In<FixedStepGroup>().WithWorld();

}  // namespace city
