#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"

// The default world, for code outside systems: initializers create and switch their systems here. All of it
// throws while there is no default world.
namespace city::DefaultWorldUtils {

namespace detail {
void ReportExisting(std::string_view operation, std::string_view system);
bool ReportUnknown(std::string_view system);
void ReportNoConfig(std::string_view config, int count);
}  // namespace detail

inline World& DefaultWorld() { return World::Default(); }
inline engine::EntityManager& EntityManager() { return World::Default().Entities(); }

// Creates the system in the group, or without one in the group that its SYSTEM line names. A system that the world already has
// stays where it is, with a log line unless `ignoreDuplicate`. The second form returns nothing, so a SystemRow can hold it.
template <typename TSystem, typename... TGroup>
TSystem* CreateAndAddSystemManaged(bool ignoreDuplicate = false) {
    if (!ignoreDuplicate && DefaultWorld().FindSystem<TSystem>())
        detail::ReportExisting("CreateAndAddSystemManaged", TypeName<TSystem>);
    return DefaultWorld().CreateSystem<TSystem, TGroup...>();
}

template <typename TSystem, typename... TGroup>
void CreateAndAddSystemUnmanaged(bool ignoreDuplicate = false) {
    if (!ignoreDuplicate && DefaultWorld().FindSystem<TSystem>())
        detail::ReportExisting("CreateAndAddSystemUnmanaged", TypeName<TSystem>);
    DefaultWorld().CreateSystem<TSystem, TGroup...>();
}

// A system, or a group with all its members.
template <typename T>
void SwitchActiveManagedSystem(bool isEnabled) {
    DefaultWorld().CreateSystem<T>();
    DefaultWorld().SwitchSystem<T>(isEnabled);
}

// False, and an error in the log, when the world has no such system.
template <typename T>
bool SwitchActiveUnmanagedSystem(World& world, bool isEnabled) {
    return world.SwitchSystem<T>(isEnabled) || detail::ReportUnknown(TypeName<T>);
}
template <typename T>
bool SwitchActiveUnmanagedSystem(bool isEnabled) {
    return SwitchActiveUnmanagedSystem<T>(DefaultWorld(), isEnabled);
}

// Reads the one T of the default world. False, with `config` empty, when there is none or more than one.
template <typename T>
bool TryToGetConfig(T& config, bool logException = true) {
    const Query<const T> query(EntityManager());
    const int count = query.Count();
    config = count == 1 ? EntityManager().Get<T>(query.Single()) : T();
    if (count != 1 && logException) detail::ReportNoConfig(TypeName<T>, count);
    return count == 1;
}

}  // namespace city::DefaultWorldUtils
