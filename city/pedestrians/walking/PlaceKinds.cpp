/*
 * Registers one kind per node type and finds it again.
 */
#include "city/pedestrians/PlaceKinds.h"

#include <map>

namespace city {

// Built on first use, so static initializers can already add to it.
static std::map<PedestrianNodeType, PlaceKind>& Kinds() {
    static std::map<PedestrianNodeType, PlaceKind> kinds;
    return kinds;
}

const PlaceKind* PlaceKind::Find(PedestrianNodeType type) {
    const auto found = Kinds().find(type);
    return found == Kinds().end() ? nullptr : &found->second;
}

// A type's first kind stays; a duplicate gives false.
bool PlaceKind::Add(PedestrianNodeType type, const PlaceKind& kind) { return Kinds().emplace(type, kind).second; }

}  // namespace city
