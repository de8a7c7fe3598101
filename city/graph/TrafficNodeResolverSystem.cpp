#include "city/core/Groups.h"
#include "city/graph/PathGraph.h"
#include "city/graph/RoadLinks.h"
#include "engine/entities/System.h"

namespace city {

// Joins segments that were loaded to their neighbours. The start-up switches it on.
struct TrafficNodeResolverSystem : System {
    Query<On<SegmentInitTag>> coming_{Required};

    void OnCreate() override {
        RequireSingleton<PathGraph>();
        Enabled = false;
    }
    void OnUpdate() override {
        RoadLinks& links = Links();
        for (const Entity segment : coming_.Snapshot()) {
            links.Join(segment);
            Entities().Switch<SegmentInitTag>(segment, false);
        }
    }

    RoadLinks& Links() {
        const Entity graph = Entities().SingleEntity<PathGraph>();
        if (!Entities().Has<RoadLinksReference>(graph)) {
            const auto links = std::make_shared<RoadLinks>(Entities(), Entities().Get<PathGraph>(graph).Count());
            Entities().Add(graph, RoadLinksReference{.Links = links});
            Entities().Add(graph, RuntimePathDataRef{.PathDataHashMap = links->Paths()});
        }
        return *Entities().Get<RoadLinksReference>(graph).Links;
    }
};
SYSTEM(TrafficNodeResolverSystem).In<StructuralInitGroup>().WithWorld();

}  // namespace city
