#pragma once

#include "city/road/RoadTypes.h"
#include "engine/scene/SceneObject.h"

#include <array>
#include <optional>
#include <vector>

namespace engine {
class Stage;
}

namespace city {

class PedestrianNodeCreator;

// Around a change of the roads: benches, lamps and nodes of footpaths that a designer put on a pavement keep their distance
// from its kerb. Where such a node is a part of the pavement, that leads through it again.
class PavementThings {
public:
    explicit PavementThings(const Stage& stage);
    void LeadAlong(PedestrianNodeCreator& footpaths);

private:
    // The lane beside a thing, at the point next to that.
    struct Kerb {
        Vec3 Lane, Away;  // from the lane to the thing, 1 m long
        std::array<Ref<TrafficNode>, 2> Ends;
        std::array<Vec3, 2> EndPlaces;
        float Share = 0;  // of the way from one end to the other
    };
    // Of the pavement, before and behind a node that is a part of it.
    struct Next {
        Ref<PedestrianNode> Node;
        Vec3 Place;
        bool IsOfRoad;
    };
    struct Thing {
        Ref<SceneObject> Object;
        Vec3 Place;
        Kerb At;
        std::vector<Next> Pavement;  // two, or none
        bool HasToMove = false;
        Vec3 Target{0};
        Quat Turn = Identity;
    };

    class Lanes;
    void Add(SceneObject& object, const Lanes& lanes);
    void FindTargets(const Lanes& lanes);
    void TakeOut(Thing& thing);

    const Stage& stage_;
    std::vector<Thing> things_;
};

}  // namespace city
