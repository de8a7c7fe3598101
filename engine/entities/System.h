#pragma once

#include "engine/base/Clock.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Phases.h"
#include "engine/entities/Query.h"
#include "engine/entities/Singletons.h"
#include "engine/entities/SystemType.h"

namespace engine {

class World;
struct SystemSlot;

// Where deferred changes take effect; see Phases.h.
enum class CommandPoint : uint8_t { BeginInitialization, EndInitialization, BeginSimulation, EndSimulation, BeginPresentation };

// One step of what happens in a frame. Its queries and the singletons that it reads are members; SYSTEM(...) in its .cpp file
// says when it runs. Only worlds make systems. All hooks run on the main thread.
class System {
public:
    System();
    virtual ~System() = default;
    System(const System&) = delete;

    bool Enabled = true;

    std::string_view Name() const;
    World& GetWorld() const;
    EntityManager& Entities() const;
    const FrameTime& Time() const;                // inside the fixed steps: that of the step
    CommandBuffer& Commands(CommandPoint) const;  // a new one, played back at that point
    Entity Self() const;                          // an entity of its own, which can carry a singleton

    // The system only updates while an entity has T, switched on. For what it also reads, see Singletons.h.
    template <typename T>
    void RequireSingleton() {
        Require(TypeOf<T>());
    }

protected:
    virtual void OnCreate() {}        // the world and its groups exist
    virtual void OnStartRunning() {}  // before the first update, and the first after a pause
    virtual void OnUpdate() = 0;
    virtual void OnStopRunning() {}  // switched off, its group too, or what it requires is gone
    virtual void OnDestroy() {}      // all other systems still exist

private:
    friend class Group;
    friend struct SystemSlot;
    void Require(const ComponentType& singleton);

    SystemSlot& slot_;
};

}  // namespace engine
