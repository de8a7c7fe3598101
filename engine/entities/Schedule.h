#pragma once

#include "engine/entities/QueryScope.h"
#include "engine/entities/System.h"

#include <array>
#include <chrono>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

// The scheduler: how a world stores and runs its systems. Private to this room.
namespace engine {

class HashTrace;
struct WorldState;

// A system in its world.
struct SystemSlot : QueryScope {
    SystemSlot() = default;
    ~SystemSlot() { delete Object.Base; }
    SystemSlot(const SystemSlot&) = delete;

    WorldState* In = nullptr;
    const SystemType* Type = nullptr;
    SystemType::Made Object{};
    std::vector<const ComponentType*> RequiredSingletons;
    std::vector<detail::SingletonMember*> Singletons;
    bool HasGroup = false;
    bool IsRunning = false;
    Entity Self;

    std::chrono::nanoseconds Spent{0};
    std::string LastError;  // told once, not in every frame

    void Create();
    void Update();  // if it is due
    void Stop();
    void Destroy();
    std::vector<SystemSlot*> Members() const;  // of a group, in the order of its next update

private:
    bool IsDue() const;
};

// A system that runs others.
class Group final : public System {
public:
    void Add(SystemSlot& member);
    void SetFixedStep(float seconds) { step_ = seconds; }
    std::vector<SystemSlot*> Members() const;

protected:
    void OnUpdate() override;
    void OnStopRunning() override;

private:
    void UpdateMembers();

    std::vector<SystemSlot*> members_;  // in order of creation
    std::vector<SystemSlot*> order_;    // of update
    bool isSorted_ = true;
    float step_ = 0;  // 0: once a frame
    std::optional<FixedSteps> steps_;
};

struct WorldState {
    explicit WorldState(World& world) : Self(world) { OwnClock.LongestFrame = 1e9f; }

    World& Self;
    EntityManager Entities;
    FrameTime Time;
    Clock OwnClock;  // for World::Frame, which has no stage to give it the time
    HashTrace* Trace = nullptr;
    uint64_t TimedSince = 0;  // frame

    SystemSlot* Find(SystemId id) const;
    Group* FindGroup(SystemId id) const;
    SystemSlot& Add(const SystemType& type);

    std::vector<std::unique_ptr<SystemSlot>> Systems;  // in order of creation
    std::unordered_map<SystemId, SystemSlot*> ById;
    std::array<std::vector<std::unique_ptr<CommandBuffer>>, 5> Commands;  // that wait for their point
};

}  // namespace engine
