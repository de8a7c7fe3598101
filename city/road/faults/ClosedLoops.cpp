/*
 * Warns of streets that cars can enter but not leave again, and of streets that only lead to lanes
 * closed to cars. The nodes below a RoadParent become a graph with two exits each, for own and for
 * external lanes, and a path is an edge from the exit where it starts to the one where its cars go
 * on. One search spreads closure backwards over these edges. Another groups the exits into
 * strongly connected components, and a component with a way in but neither a way out nor an end is
 * a trap. The findings only go to the log.
 */
#include "city/road/faults/Faults.h"

#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/SceneObject.h"

#include <unordered_map>
#include <unordered_set>

namespace city {

namespace {

// Where a car leaves a node: by its own lanes, or by the external ones.
struct Exit {
    // Numbers of the exits where cars go on. Next[i] is reached by Paths[i], so both have to grow
    // together.
    std::vector<int> Next;
    std::vector<const Path*> Paths;
    bool IsEnd = false;  // cars vanish there
};

class Exits {
public:
    explicit Exits(const std::vector<TrafficNode*>& nodes) : all_(nodes.size() * 2) {
        // Numbers come first, in a loop of their own, as a path may lead to a node later in the
        // list. The node at index 3 gets exit 6 for its own lanes and 7 for the external ones.
        for (size_t i = 0; i < nodes.size(); ++i) numbers_[nodes[i]] = static_cast<int>(i) * 2;
        for (const TrafficNode* node : nodes) {
            for (const bool external : {false, true}) {
                Exit& exit = all_[numbers_[node] + external];
                TrafficNodeExtension::IteratePaths(*node, external, [&](const Path& path) { Add(exit, path, external); });
                // A dead end counts as an end as well, so it is neither a trap nor closed ahead.
                exit.IsEnd = exit.Next.empty() || node->trafficNodeType == TrafficNodeType::DestroyVehicle;
            }
        }
    }
    const std::vector<Exit>& All() const { return all_; }

private:
    void Add(Exit& exit, const Path& path, bool external) {
        // Cars that run into the middle of another path follow that one to its end, so the target
        // and the side come from there.
        const bool joins = path.pathConnectionType == PathConnectionType::PathPoint && path.connectedPath;
        const Path& last = joins ? *path.connectedPath : path;
        const auto target = numbers_.find(last.connectedTrafficNode.Get());
        // A path without a target, or to a node that is not in the list, adds no edge.
        if (target == numbers_.end()) return;
        const TrafficNode& node = *target->first;
        const bool fromExternal = joins ? last.IsExternal() : external;
        // Cars pass through a two-way node. Who arrives by an own path that is not reversed leaves
        // by the external lanes (false == false), and who arrives by such an external path leaves
        // by the own lanes (true == false). A one-way node has lanes on one side only, so there
        // the arrival does not matter.
        const bool goesOnOutside = node.isOneWay ? node.isEndOfOneWay : fromExternal == last.ReversedConnectionSide();
        exit.Next.push_back(target->second + goesOnOutside);
        exit.Paths.push_back(&path);
    }

    std::unordered_map<const TrafficNode*, int> numbers_;
    std::vector<Exit> all_;
};

// Tarjan's algorithm for strongly connected components: the number of each exit's component, within which every exit can be
// reached from every other one.
std::vector<int> ComponentsOf(const std::vector<Exit>& exits) {
    // The visits are kept in a list instead of recursion, so a long chain of streets cannot
    // exhaust the call stack. Tried is where a visit resumes.
    struct Visit {
        int Exit;
        size_t Tried = 0;
    };
    // -1 means no component yet, or not visited yet. Exits that are visited but have no component
    // wait in open.
    std::vector<int> component(exits.size(), -1), order(exits.size(), -1), earliest(exits.size()), open;
    std::vector<Visit> way;
    int visited = 0, components = 0;
    const auto enter = [&](int exit) {
        order[exit] = earliest[exit] = visited++;
        open.push_back(exit);
        way.push_back({exit});
    };
    for (int start = 0; start < std::ssize(exits); ++start) {
        if (order[start] < 0) enter(start);
        while (!way.empty()) {
            const int exit = way.back().Exit;
            if (way.back().Tried < exits[exit].Next.size()) {
                // Tried has to go up before enter, which may move the visits in memory when it
                // adds one.
                const int next = exits[exit].Next[way.back().Tried++];
                if (order[next] < 0) enter(next);
                else if (component[next] < 0) earliest[exit] = std::min(earliest[exit], order[next]);
                continue;
            }
            way.pop_back();
            if (!way.empty()) earliest[way.back().Exit] = std::min(earliest[way.back().Exit], earliest[exit]);
            // Only the first visited exit of a component keeps its own order as the earliest, and
            // takes all that was opened after it. With 0 to 1, 1 to 0 and 1 to 2, exit 2 becomes
            // component 0, exit 1 waits since it reaches back to 0, and exit 0 then collects both
            // as component 1.
            if (earliest[exit] < order[exit]) continue;
            while (component[exit] < 0) {
                component[open.back()] = components;
                open.pop_back();
            }
            ++components;
        }
    }
    return component;
}

struct Part {
    float Length = 0;
    const Path* Longest = nullptr;
    bool IsEntered = false, IsLeft = false;
    bool IsBehindOneWay = false;  // a one-way street leads there
};

bool IsForCars(const Path& path) { return HasAny(path.TrafficGroup(), TrafficGroupType::Default) && !JoinsClosedLane(path); }

// Cars that leave by them find every way on closed sooner or later, as at a railway, so none drive there.
std::vector<bool> FindClosedAhead(const std::vector<Exit>& exits) {
    std::vector<bool> isClosed(exits.size());
    // Marks are only set, so this ends with the first pass that sets none. If 0 leads to 1, 1 to
    // 2, and 2 only to a closed lane, the passes mark 2, then 1, then 0. A ring of open lanes
    // stays unmarked.
    for (bool hasChanged = true; std::exchange(hasChanged, false);) {
        for (size_t i = 0; i < exits.size(); ++i) {
            const auto& [next, paths, isEnd] = exits[i];
            bool leadsOn = isEnd || isClosed[i];
            for (size_t way = 0; way < next.size() && !leadsOn; ++way)
                leadsOn = IsForCars(*paths[way]) && !isClosed[static_cast<size_t>(next[way])];
            if (!leadsOn) hasChanged = isClosed[i] = true;
        }
    }
    return isClosed;
}

// A closed street itself begins with such lanes, too, which are only as long as the gap before it.
void WarnOfStreetsClosedAhead(const std::vector<Exit>& exits) {
    constexpr float Shortest = 15;  // metres
    const std::vector<bool> isClosed = FindClosedAhead(exits);
    std::unordered_set<const SceneObject*> named;
    for (size_t i = 0; i < exits.size(); ++i) {
        for (const Path* lane : isClosed[i] ? exits[i].Paths : std::vector<const Path*>()) {
            const auto* segment = lane->Owner().GetInParents<RoadSegmentCreator>();
            const bool isStreet = lane->IsExternal() || (segment && segment->Arms().size() == 2);
            if (!isStreet || !IsForCars(*lane) || IsParkingPlace(lane->connectedTrafficNode.Get()) ||
                lane->GetPathLength() < Shortest)
                continue;
            const SceneObject& street = segment ? segment->Owner() : lane->Owner();
            // Comes after the other tests, so a lane that is passed over does not use up the one
            // warning of its street.
            if (!named.insert(&street).second) continue;
            const Vec3 place = lane->GetMiddlePosition();
            Log::Warning(
                "No cars drive in the street at {:.0f}, {:.0f} ({}), since it only leads to lanes that are closed to them. Lead it "
                "on to others, or open those.",
                place.x, place.z, PathInScene(street));
        }
    }
}

}  // namespace

void WarnOfClosedLoops(const RoadParent& roads) {
    const Exits exits(roads.Owner().GetAllInChildren<TrafficNode>());
    WarnOfStreetsClosedAhead(exits.All());
    const std::vector<int> component = ComponentsOf(exits.All());
    // There cannot be more components than exits. Entries left over are not entered, and so are no
    // traps.
    std::vector<Part> parts(component.size());
    for (size_t i = 0; i < component.size(); ++i) {
        Part& part = parts[component[i]];
        part.IsLeft |= exits.All()[i].IsEnd;
        const auto& [next, paths, isEnd] = exits.All()[i];
        for (size_t way = 0; way < next.size(); ++way) {
            Part& other = parts[component[next[way]]];
            if (&other == &part) continue;
            part.IsLeft = other.IsEntered = true;
            other.IsBehindOneWay |= paths[way]->sourceTrafficNode && paths[way]->sourceTrafficNode->isOneWay;
        }
    }
    const auto isTrap = [](const Part& part) { return part.IsEntered && !part.IsLeft; };
    if (std::ranges::none_of(parts, isTrap)) return;  // a large city takes long to measure

    float length = 0;
    for (size_t i = 0; i < component.size(); ++i) {
        const Exit& exit = exits.All()[i];
        Part& part = parts[component[i]];
        for (size_t way = 0; way < exit.Next.size(); ++way) {
            const Path& path = *exit.Paths[way];
            length += path.GetPathLength();
            // A path between two components counts in the total, but in neither part.
            if (component[exit.Next[way]] != component[i]) continue;
            part.Length += path.GetPathLength();
            if (!part.Longest || path.GetPathLength() > part.Longest->GetPathLength()) part.Longest = &path;
        }
    }
    // Most of a town may well have only ways in.
    for (const Part& part : parts) {
        // Of 1000 m in all, a trap of 300 m is reported, while one of 600 m is taken for the town
        // itself.
        if (!isTrap(part) || !part.Longest || part.Length > length / 2) continue;
        const Vec3 place = part.Longest->GetMiddlePosition();
        const auto* street = part.Longest->Owner().GetInParents<RoadSegment>();
        Log::Warning(
            "No way leads out of the street at {:.0f}, {:.0f} ({}), so it fills up with cars. {}, or join another road to it.",
            place.x, place.z, PathInScene(street ? static_cast<const Object&>(*street) : *part.Longest),
            part.IsBehindOneWay ? "Let the one-way street that leads there run both ways"
                                : "Give its ends 60 degrees or more to the next streets of their crossing");
    }
}

}  // namespace city
