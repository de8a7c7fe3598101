#pragma once

#include "engine/base/Clock.h"
#include "engine/entities/SystemType.h"
#include "engine/entities/WorldHash.h"

#include <initializer_list>
#include <memory>
#include <string>

namespace engine {

class CommandBuffer;
class EntityManager;
class HashTrace;
struct WorldState;
enum class CommandPoint : uint8_t;

// Entities, and the systems that work on them frame by frame.
class World {
public:
    World();  // runs everything of Phases.h
    // Runs groups of its own, which have no parent, and what is registered below them: World({IdOf<BakingGroup>()})
    explicit World(std::initializer_list<SystemId> roots);
    ~World();
    World(const World&) = delete;

    // The world of the game, one for each peer. It can be disposed of and made anew between two frames.
    static World& Default();        // throws while there is none
    static World* FindDefault();    // null while there is none
    static World& CreateDefault();  // in place of the one before
    static void DisposeDefault();

    uint32_t Number() const { return number_; }  // no two worlds of a process have the same, unlike their addresses
    EntityManager& Entities() const;
    const FrameTime& Time() const;
    // A new one, played back at that point.
    CommandBuffer& Commands(CommandPoint point, std::string_view owner = "outside systems") const;

    // Once; asking again returns the one there is, in its first group. Null and an error in the log if no .cpp file of
    // the program registers T.
    template <typename T, typename Group>
    T* CreateSystem() {
        return static_cast<T*>(Create(IdOf<T>(), IdOf<Group>()));
    }
    template <typename T>  // in the group that its registration names
    T* CreateSystem() {
        return static_cast<T*>(Create(IdOf<T>(), nullptr));
    }
    template <typename T>
    T* FindSystem() const {
        return static_cast<T*>(Find(IdOf<T>()));
    }
    // A system, or a group with all its members. False when there is none.
    template <typename T>
    bool SwitchSystem(bool on) {
        return Switch(IdOf<T>(), on);
    }
    // The group updates 0 to n times to keep pace with the time, always by the same step.
    template <typename Group>
    void SetFixedStep(float seconds) {
        SetFixedStep(IdOf<Group>(), seconds);
    }

    // One frame, in parts that others can work between. The fixed step is that of FixedStepPhase.
    void BeginFrame(const FrameTime& time, float fixedStep = 0.02f);
    void UpdateInitialization();
    void UpdateSimulation();
    void UpdatePresentation();
    template <typename T>  // one system or group, now
    void Update() {
        Update(IdOf<T>());
    }
    // All of it, by a clock of its own.
    void Frame(float seconds = 1 / 60.0f);

    // Everything in the order in which it runs, a line each, members below their group.
    std::string Schedule() const;
    // What each took in a frame, on average since the last call, in the same order. Omits those that took no time.
    struct Cost {
        std::string_view Name;
        int Depth = 0;  // below this many groups
        double Microseconds = 0;
        double Bytes = 0;  // in the columns that its parallel loops go through
    };
    std::vector<Cost> Costs();
    std::string Times();  // the same, a line each
    // Notes what each system changes, while it is not null. Slow.
    void TraceTo(HashTrace* trace);

private:
    friend class System;
    friend struct WorldState;
    void* Create(SystemId id, SystemId group);
    void* Find(SystemId id) const;
    bool Switch(SystemId id, bool on);
    void SetFixedStep(SystemId group, float seconds);
    void Update(SystemId id);
    void Play(CommandPoint point);
    template <CommandPoint Point>
    friend struct CommandPlayer;

    uint32_t number_;
    std::unique_ptr<WorldState> state_;
};

// What each system of a run changed. Of two runs that should be the same, and are not, the first line that differs names
// the frame, the system and the component.
class HashTrace {
public:
    void Add(uint64_t frame, std::string_view system, const EntityManager& entities);
    const std::vector<std::string>& Lines() const { return lines_; }
    std::string FirstDifference(const HashTrace& other) const;  // both lines; empty when there is none
    bool Save(const std::string& path) const;                   // to compare runs of the program: diff one two | head

private:
    std::vector<std::string> lines_;
    WorldHash last_;
};

}  // namespace engine
