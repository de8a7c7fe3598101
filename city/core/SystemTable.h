#pragma once

#include "city/core/DefaultWorldUtils.h"
#include "engine/base/Random.h"

#include <array>

namespace city {

// Which system exists when. Each feature's initializer is such a table, in any order: the SYSTEM line of a system names its
// group, and those that it runs before and after.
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

inline uint32_t ShuffledRows = 0;  // for the test that their order decides nothing: its seed

template <typename Choice, size_t Count>
void CreateSystems(const SystemRow<Choice> (&table)[Count], const std::type_identity_t<Choice>& choice) {
    std::array rows = std::to_array(table);
    if (ShuffledRows != 0) {
        RandomGenerator random(ShuffledRows);
        for (size_t i = Count; i > 1; --i) std::swap(rows[i - 1], rows[random.NextInt(0, static_cast<int>(i))]);
    }
    for (const SystemRow<Choice>& row : rows)
        if (row.Condition(choice)) row.Create(row.IgnoreDuplicate);
}

}  // namespace city
