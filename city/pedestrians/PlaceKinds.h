#pragma once

#include "city/core/GeneralSettings.h"
#include "city/road/RoadTypes.h"
#include "engine/entities/CommandBuffer.h"

// Who serves the people that reach a kind of place. The system that does it says so in its own file, with the mark by which it
// finds them, and the feature without which the place is an ordinary node:
//
//     PLACE_KIND(Sit, ProcessEnterSeatNodeTag, [](auto& on) { return on.BenchSystemSupport; });
namespace city {

struct PlaceKind {
    using Condition = bool (*)(const PedestrianGeneralSettingsData& features);

    void (*Mark)(CommandBuffer& commands, Entity person) = nullptr;
    Condition IsServed = nullptr;

    static const PlaceKind* Find(PedestrianNodeType type);  // null: nobody serves it

    template <typename Tag>
    static bool Add(PedestrianNodeType type, Condition isServed) {
        return Add(type, {[](CommandBuffer& commands, Entity person) { commands.Add<Tag>(person); }, isServed});
    }

private:
    static bool Add(PedestrianNodeType type, const PlaceKind& kind);
};

#define PLACE_KIND(type, Tag, isServed) \
    static const bool servesPlace##type = ::city::PlaceKind::Add<Tag>(::city::PedestrianNodeType::type, isServed)

}  // namespace city
