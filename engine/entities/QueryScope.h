#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace engine {

class EntityManager;
class QueryBase;

// The state that a system shares with its queries. The scope must live as long as the system.
//
//     QueryScope scope{&entities, "TrafficSpeedLimitSystem"};
//     { QueryScope::Binding binding(scope); system = make(); }   // queries among its members bind to the scope
//
//     if (scope.Matches()) { system->OnUpdate(); scope.EndRun(); }
struct QueryScope {
    EntityManager* Entities = nullptr;
    std::string_view Owner;            // for messages
    uint64_t LastRun = 0;              // `Changed` looks for writes after this version of the manager
    std::vector<QueryBase*> Required;  // queries built with `Required`
    int64_t Bytes = 0;                 // that lie in the columns its parallel loops went through, see World::Costs

    // Whether every required query has an entity, switch bits counted. Cheap: asked for every system in each frame.
    bool Matches() const;
    // After each update. What is written from now on counts as changed for the next one.
    void EndRun();

    static QueryScope* Current();  // null outside a binding

    class Binding {
    public:
        explicit Binding(QueryScope& scope);
        ~Binding();
        Binding(const Binding&) = delete;
        Binding& operator=(const Binding&) = delete;

    private:
        QueryScope* outer_;
    };
};

}  // namespace engine
