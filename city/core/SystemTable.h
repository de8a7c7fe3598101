#pragma once

#include "city/core/DefaultWorldUtils.h"

namespace city {

// Which system exists when. Each feature's initializer is such a table; a system's group is the one that its SYSTEM line names.
//
//     using Row = SystemRow<TrafficChoice>;
//     constexpr Row trafficSystems[] = {
//         Row::Always<TrafficSpeedLimitSystem>(),
//         Row::When<TrafficChangeLaneSystem>([](auto& on) { return on.Settings.changeLaneSupport; }),
//     };
//     CreateSystems(trafficSystems, choice);
template <typename Choice>
struct SystemRow {
    // `ignoreDuplicate`: another table may have created it, which is then not worth a log line.
    template <typename TSystem>
    static constexpr SystemRow When(bool (*condition)(const Choice& choice), bool ignoreDuplicate = false) {
        return {condition, DefaultWorldUtils::CreateAndAddSystemUnmanaged<TSystem>, ignoreDuplicate};
    }
    template <typename TSystem>
    static constexpr SystemRow Always(bool ignoreDuplicate = false) {
        return When<TSystem>([](const Choice&) { return true; }, ignoreDuplicate);
    }

    bool (*Condition)(const Choice& choice);
    void (*Create)(bool ignoreDuplicate);
    bool IgnoreDuplicate;
};

template <typename Choice, size_t Count>
void CreateSystems(const SystemRow<Choice> (&rows)[Count], const std::type_identity_t<Choice>& choice) {
    for (const SystemRow<Choice>& row : rows)
        if (row.Condition(choice)) row.Create(row.IgnoreDuplicate);
}

}  // namespace city
