#include "engine/entities/SystemType.h"

#include "engine/base/Log.h"

#include <algorithm>
#include <map>
#include <string>
#include <tuple>

namespace engine {
namespace {

std::map<SystemId, SystemType>& Registry() {
    static std::map<SystemId, SystemType> registry;
    return registry;
}

}  // namespace

const SystemType* SystemType::Find(SystemId id) {
    const auto found = Registry().find(id);
    return found == Registry().end() ? nullptr : &found->second;
}

std::vector<const SystemType*> SystemType::All() {
    std::vector<const SystemType*> all;
    for (const auto& [id, type] : Registry()) all.push_back(&type);
    std::ranges::sort(all, {}, [](const SystemType* type) {
        const std::string_view path = type->File;
        return std::tuple(path.substr(path.rfind('/') + 1), type->Line, *type->Id);
    });
    return all;
}

SystemType& SystemType::Register(SystemId id, Made (*make)(), const char* file, int line) {
    const auto [entry, isNew] = Registry().try_emplace(id);
    if (!isNew) {
        Log::Error("{} is registered twice: {}:{} and {}:{}. The first counts.", *id, entry->second.File, entry->second.Line,
                   file, line);
        static SystemType ignored;
        return ignored;
    }
    SystemType& type = entry->second;
    type.Id = id;
    type.Make = make;
    type.File = file;
    type.Line = line;
    return type;
}

std::vector<int> OrderOfUpdate(std::string_view group, std::span<const SystemType* const> creation) {
    const int count = static_cast<int>(creation.size());
    std::map<SystemId, int> places;
    for (int i = 0; i < count; ++i) places[creation[i]->Id] = i;

    std::vector<std::vector<int>> leaders(count);  // who must have run, each in the same run of the group
    const auto constrain = [&](int earlier, int later) {
        const SystemType &a = *creation[earlier], &b = *creation[later];
        if (a.Run == b.Run) leaders[later].push_back(earlier);
        if (a.Run > b.Run) Log::Warning("{}: {} cannot run before {}: their marks say the opposite", group, a.Name(), b.Name());
    };
    for (int i = 0; i < count; ++i) {
        for (SystemId other : creation[i]->RunsBefore)
            if (const auto found = places.find(other); found != places.end()) constrain(i, found->second);
        // Who is missing in this world still keeps its neighbours apart: whatever it would run after, they do.
        std::vector<SystemId> earlier = creation[i]->RunsAfter;
        for (size_t next = 0; next < earlier.size(); ++next) {
            if (const auto found = places.find(earlier[next]); found != places.end()) {
                constrain(found->second, i);
                continue;
            }
            const SystemType* missing = SystemType::Find(earlier[next]);
            if (!missing || missing->Parent != creation[i]->Parent || missing->Run != creation[i]->Run) continue;
            for (SystemId other : missing->RunsAfter)
                if (std::ranges::find(earlier, other) == earlier.end()) earlier.push_back(other);
        }
    }

    std::vector<int> order;
    std::vector<bool> placed(count);
    const auto waitsFor = [&](int member) {  // -1: nobody
        for (int leader : leaders[member])
            if (!placed[leader]) return leader;
        return -1;
    };
    const auto place = [&](int member) {
        placed[member] = true;
        order.push_back(member);
    };
    for (int run = -1; run <= 1; ++run) {
        const auto isLeft = [&](int i) { return !placed[i] && creation[i]->Run == run; };
        for (;;) {
            int next = 0;
            while (next < count && !(isLeft(next) && waitsFor(next) < 0)) ++next;
            if (next < count) {
                place(next);
                continue;
            }
            int stuck = 0;
            while (stuck < count && !isLeft(stuck)) ++stuck;
            if (stuck == count) break;
            // Everyone left waits for someone, so going from leader to leader ends in a circle.
            for (int i = 0; i < count; ++i) stuck = waitsFor(stuck);
            std::string circle(creation[stuck]->Name());
            for (int i = waitsFor(stuck); i != stuck; i = waitsFor(i)) circle += fmt::format(" after {}", creation[i]->Name());
            Log::Error("{}: systems wait for each other, the first named goes first: {} after {}", group, circle,
                       creation[stuck]->Name());
            place(stuck);
        }
    }
    return order;
}

}  // namespace engine
