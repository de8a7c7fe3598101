/*
 * Refreshes, on each update, the flag on every line element that tells the spawner whether a
 * vehicle may begin there. Vehicles are filed by line at most once per update, and only if some
 * line is below its maximum. CanTake then compares an element with the vehicles of its own line
 * alone.
 */
#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "city/graph/RouteComponents.h"
#include "engine/base/KeyedLists.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Tells for each element of a line whether a new vehicle may appear there, and finds lanes again that were unloaded. A full
// line costs next to nothing.
struct TrafficPublicNodeAvailableSystem : System {
    Query<const TrafficPublicRouteSettings, const TrafficPublicRouteCapacityComponent, FixedRouteNodeElement> lines_{Required};
    Query<const TrafficFixedRouteLinkComponent, const LocalTransform> vehicles_;
    Singleton<RuntimePathDataRef> pathNodes_;

    std::vector<int> keys_;
    std::vector<Vec3> found_;
    KeyedLists<Vec3> onLines_;  // the places of the vehicles, by the index of their line's entity

    void OnUpdate() override {
        bool areFiled = false;
        lines_.Each([&](Entity line, const TrafficPublicRouteSettings& settings,
                        const TrafficPublicRouteCapacityComponent& count, Elements<FixedRouteNodeElement> route) {
            const bool wantsOne = count.CurrentVehicleCount < settings.MaxVehicleCount;
            // The exchange hands back the old value, so the first line that wants a vehicle files
            // them for all lines after it.
            if (wantsOne && !std::exchange(areFiled, true)) FileVehicles();
            // On a full line CanTake is not called: the flags drop to false and the lane entities
            // stay as they were.
            for (FixedRouteNodeElement& element : route) element.IsAvailable = wantsOne && CanTake(line, settings, element);
        });
    }

    void FileVehicles() {
        keys_.clear();
        found_.clear();
        vehicles_.Each([&](const TrafficFixedRouteLinkComponent& link, const LocalTransform& at) {
            keys_.push_back(link.RouteEntity.Index);
            found_.push_back(at.Position);
        });
        onLines_.File(keys_, [&](int i) { return found_[i]; });
    }

    bool CanTake(Entity line, const TrafficPublicRouteSettings& settings, FixedRouteNodeElement& element) const {
        // Stored even if the answer turns out to be no, since the spawner also reads it for
        // elements that are not available.
        element.TrafficNodeEntity = pathNodes_->TryToGetSourceNode(element.PathKey);
        const auto* lane = Entities().TryGet<const TrafficNodeSettingsComponent>(element.TrafficNodeEntity);
        if (!lane || lane->ChanceToSpawn <= 0) return false;
        if (!settings.IgnoreCamera && Entities().IsOn<InViewOfCameraTag>(element.TrafficNodeEntity)) return false;
        return std::ranges::none_of(onLines_[line.Index], [&](const Vec3& vehicle) {
            // Both sides are squares: with an interval of 50 m, stored as 2500, a vehicle 40 m
            // away (1600) bars the element.
            return DistanceSquared(vehicle, element.Position) < settings.PreferredIntervalDistanceSQ;
        });
    }
};
SYSTEM(TrafficPublicNodeAvailableSystem).In<TrafficLateSimulationGroup>();

}  // namespace city
