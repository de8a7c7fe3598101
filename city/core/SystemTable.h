#pragma once

#include "city/core/DefaultWorldUtils.h"

#include <span>

namespace city {

// Which system exists when, and in which group. Each feature's initializer is such a table:
//
//     constexpr SystemRow<TrafficChoice> trafficSystems[] = {
//         Row<TrafficChangeLaneSystem, TrafficSimulationGroup, TrafficChoice>([](auto& on) { return
//         on.Settings.changeLaneSupport; }),
//     };
//     CreateSystems(trafficSystems, choice);
template <typename Choice>
struct SystemRow {
    bool (*When)(const Choice& choice);
    void (*Create)();
};

template <typename TSystem, typename TGroup, typename Choice>
constexpr SystemRow<Choice> Row(bool (*when)(const Choice& choice), bool ignoreDuplicate = false) {
    return {when, ignoreDuplicate ? [] { DefaultWorldUtils::CreateAndAddSystemUnmanaged<TSystem, TGroup>(true); }
                                  : [] { DefaultWorldUtils::CreateAndAddSystemUnmanaged<TSystem, TGroup>(); }};
}

template <typename Choice, size_t Count>
void CreateSystems(const SystemRow<Choice> (&rows)[Count], const std::type_identity_t<Choice>& choice) {
    for (const SystemRow<Choice>& row : rows)
        if (row.When(choice)) row.Create();
}

}  // namespace city
