#include "city/road/LaneRules.h"

#include "city/road/Path.h"
#include "city/road/TrafficNode.h"

namespace city {

// Each path from one of the nodes to the next one or back.
static void VisitLanes(const std::vector<const TrafficNode*>& nodes, auto&& visit) {
    for (size_t i = 1; i < nodes.size(); ++i) {
        for (const bool isForward : {true, false}) {
            const TrafficNode &from = *nodes[isForward ? i - 1 : i], &to = *nodes[isForward ? i : i - 1];
            for (const auto* lanes : {&from.lanes, &from.externalLanes}) {
                for (const LaneArray& lane : *lanes) {
                    for (const Ref<Path>& path : lane.paths)
                        if (path && path->connectedTrafficNode == &to) visit(*path, isForward);
                }
            }
        }
    }
}

LaneRules::LaneRules(const TrafficNode& from, const TrafficNode& to) {
    VisitLanes({&from, &to}, [&](const Path& path, bool isForward) {
        rules_.push_back({isForward, path.SourceLaneIndex(), path.rail, path.trafficGroupMask, path.priority});
    });
}

void LaneRules::GiveTo(const std::vector<const TrafficNode*>& nodes) const {
    VisitLanes(nodes, [&](Path& path, bool isForward) {
        const auto isSame = [&](const Rule& rule) {
            return rule.IsForward == isForward && rule.Lane == path.SourceLaneIndex();
        };
        const auto rule = std::ranges::find_if(rules_, isSame);
        if (rule == rules_.end()) return;
        path.rail = rule->Rail;
        path.trafficGroupMask = rule->Mask;
        path.priority = rule->Priority;
    });
}

}  // namespace city
