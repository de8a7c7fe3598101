/*
 * Creates a world's systems from their registered types, runs them frame by frame and reports what
 * they cost and changed. Creating a system also creates its chain of parent groups, so the slots
 * without a group are the roots from which the reports descend. BeginFrame has to come before the
 * updates of the three phases, since it sets the time and the fixed step they run by. Commands
 * queues buffers per point, and that point's CommandPlayer system plays them through Play.
 */
#include "engine/entities/World.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/base/Workers.h"
#include "engine/entities/Schedule.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>
#include <utility>

namespace engine {
namespace {

struct DefaultWorld {
    ~DefaultWorld() { Dispose(); }
    void Dispose() {
        delete Value;  // which its systems can still reach while they are destroyed
        // Lets Dispose run again, as CreateDefault and the destructor do, and makes FindDefault
        // return null.
        Value = nullptr;
    }
    World* Value = nullptr;
};
PerPeer<DefaultWorld> defaultWorld;

uint32_t lastWorld = 0;

}  // namespace

// ---- What every world to play in runs

template <CommandPoint Point>
struct CommandPlayer : System {
    void OnUpdate() override { GetWorld().Play(Point); }
};
struct BeginInitializationPoint : CommandPlayer<CommandPoint::BeginInitialization> {};
struct EndInitializationPoint : CommandPlayer<CommandPoint::EndInitialization> {};
struct BeginSimulationPoint : CommandPlayer<CommandPoint::BeginSimulation> {};
struct EndSimulationPoint : CommandPlayer<CommandPoint::EndSimulation> {};
struct BeginPresentationPoint : CommandPlayer<CommandPoint::BeginPresentation> {};

// clang-format off
GROUP(InitializationPhase);
SYSTEM(BeginInitializationPoint).In<InitializationPhase>().First().WithWorld();
SYSTEM(EndInitializationPoint)  .In<InitializationPhase>().Last().WithWorld();

GROUP(SimulationPhase);
SYSTEM(BeginSimulationPoint)    .In<SimulationPhase>().First().WithWorld();
// This group and BeginSimulationPoint both ask to be first. After settles which leads, so the
// commands of that point are played before any fixed step.
GROUP(FixedStepPhase)           .In<SimulationPhase>().First().After<BeginSimulationPoint>();
GROUP(PhysicsPhase)                 .In<FixedStepPhase>();
GROUP(PhysicsInitializationPhase)       .In<PhysicsPhase>();
GROUP(PhysicsSimulationPhase)           .In<PhysicsPhase>().After<PhysicsInitializationPhase>();
GROUP(TransformPhase)           .In<SimulationPhase>();
GROUP(LateSimulationPhase)      .In<SimulationPhase>().Last().Before<EndSimulationPoint>();
SYSTEM(EndSimulationPoint)      .In<SimulationPhase>().Last().WithWorld();

GROUP(PresentationPhase);
SYSTEM(BeginPresentationPoint)  .In<PresentationPhase>().First().WithWorld();
// clang-format on

// ---- Life of a world

World::World() : World({IdOf<InitializationPhase>(), IdOf<SimulationPhase>(), IdOf<PresentationPhase>()}) {}

World::World(std::initializer_list<SystemId> roots) : number_(++lastWorld), state_(std::make_unique<WorldState>(*this)) {
    const std::vector<const SystemType*> all = SystemType::All();
    // Climbs to the topmost ancestor and looks for it among the roots. An unregistered parent ends
    // the climb at null, which leaves the type out.
    const auto isBelowRoots = [&](const SystemType* type) {
        while (type && type->Parent) type = SystemType::Find(type->Parent);
        return type && std::ranges::find(roots, type->Id) != roots.end();
    };
    for (const SystemType* type : all)
        if (type->IsGroup() && isBelowRoots(type)) Create(type->Id, nullptr);
    for (const SystemType* type : all)
        if (type->IsAutomatic && isBelowRoots(type)) Create(type->Id, nullptr);
}

World::~World() {
    auto& systems = state_->Systems;
    // Every system gets Destroy, from the back of the list, before the first one is freed, so they
    // can still reach each other meanwhile. A std::exception is logged and the rest get their
    // turn; leaving a destructor, it would end the program.
    for (size_t i = systems.size(); i-- > 0;) {
        try {
            systems[i]->Destroy();
        } catch (const std::exception& error) {
            Log::Error("{}: {}", systems[i]->Type->Name(), error.what());
        }
    }
    while (!systems.empty()) systems.pop_back();
}

World& World::Default() {
    World* world = FindDefault();
    if (!world) throw std::logic_error("there is no default world");
    return *world;
}

World* World::FindDefault() { return defaultWorld->Value; }

World& World::CreateDefault() {
    // The old world is gone before the new one is built, and Value is set after the constructor
    // returns, so FindDefault gives null while the new world creates its systems.
    DisposeDefault();
    return *(defaultWorld->Value = new World());
}

void World::DisposeDefault() { defaultWorld->Dispose(); }

EntityManager& World::Entities() const { return state_->Entities; }
const FrameTime& World::Time() const { return state_->Time; }

// ---- Systems

void* World::Create(SystemId id, SystemId group) {
    const SystemType* type = SystemType::Find(id);
    if (!type) {
        std::string others;
        for (const SystemType* other : SystemType::All())
            if (other->Name() == ShortName(*id)) others += fmt::format(", but {} is", *other->Id);
        Log::Error("{} is not registered by any .cpp file of this program{}", *id, others);
        return nullptr;
    }

    SystemSlot* slot = state_->Find(id);
    if (!slot) slot = &state_->Add(*type);
    if (!group) group = type->Parent;
    // The first group sticks: a system that has one stays there, whatever group is asked for now.
    // Otherwise the call recurses up to a type without a parent, so a system of PhysicsPhase
    // brings FixedStepPhase and SimulationPhase with it. If the group isn't registered, the system
    // exists without one.
    if (group && !slot->HasGroup && Create(group, nullptr))
        if (Group* parent = state_->FindGroup(group)) parent->Add(*slot);
    return slot->Object.Self;
}

void* World::Find(SystemId id) const {
    const SystemSlot* slot = state_->Find(id);
    return slot ? slot->Object.Self : nullptr;
}

bool World::Switch(SystemId id, bool on) {
    const SystemSlot* slot = state_->Find(id);
    if (slot) slot->Object.Base->Enabled = on;
    return slot;
}

void World::SetFixedStep(SystemId group, float seconds) {
    if (Group* found = state_->FindGroup(group)) found->SetFixedStep(seconds);
}

// ---- Frames

void World::BeginFrame(const FrameTime& time, float fixedStep) {
    state_->Time = time;
    // Replaces any step set for that group since the last frame.
    SetFixedStep<FixedStepPhase>(fixedStep);
    Workers::Shared().Wake();
}

void World::UpdateInitialization() { Update<InitializationPhase>(); }
void World::UpdateSimulation() { Update<SimulationPhase>(); }
void World::UpdatePresentation() { Update<PresentationPhase>(); }

void World::Update(SystemId id) {
    if (SystemSlot* slot = state_->Find(id)) slot->Update();
}

void World::Frame(float seconds) {
    state_->OwnClock.Advance(seconds);
    BeginFrame(state_->OwnClock.Now(), state_->OwnClock.FixedStep);
    UpdateInitialization();
    UpdateSimulation();
    UpdatePresentation();
}

CommandBuffer& World::Commands(CommandPoint point, std::string_view owner) const {
    auto& waiting = state_->Commands[static_cast<size_t>(point)];
    // The buffer sits behind a pointer, so the returned reference survives growth of the list. It
    // ends once Play has run for this point.
    return *waiting.emplace_back(std::make_unique<CommandBuffer>(state_->Entities, owner));
}

void World::Play(CommandPoint point) {
    // Taken out before playing: a buffer requested meanwhile for the same point goes into the new
    // list and waits for the next turn, instead of changing the list under the loop. The played
    // buffers are destroyed on return.
    const auto due = std::exchange(state_->Commands[static_cast<size_t>(point)], {});
    for (const auto& buffer : due) buffer->Play();
}

// ---- What happened

std::string World::Schedule() const {
    std::string lines;
    const auto print = [&](const auto& self, const SystemSlot& slot, int depth) -> void {
        lines += fmt::format("{:{}}{}\n", "", depth * 2, slot.Type->Name());
        for (const SystemSlot* member : slot.Members()) self(self, *member, depth + 1);
    };
    for (const auto& slot : state_->Systems)
        if (!slot->HasGroup) print(print, *slot, 0);
    return lines;
}

std::vector<World::Cost> World::Costs() {
    // At least 1, so a second call within the same frame doesn't divide by zero. From frame 100 to
    // 160, 6000 microseconds spent become 100 per frame.
    const double frames = std::max<double>(1, static_cast<double>(state_->Time.Frame - state_->TimedSince));
    state_->TimedSince = state_->Time.Frame;

    std::vector<Cost> costs;
    const auto add = [&](const auto& self, SystemSlot& slot, int depth) -> Cost {
        // An index, since the rows that members push can reallocate the list and would leave a
        // reference dangling.
        const size_t at = costs.size();
        const auto spent = std::chrono::duration<double, std::micro>(std::exchange(slot.Spent, {}));
        costs.push_back(
            {slot.Type->Name(), depth, spent.count() / frames, static_cast<double>(std::exchange(slot.Bytes, 0)) / frames});
        for (SystemSlot* member : slot.Members()) {
            const Cost its = self(self, *member, depth + 1);
            // A group's row includes its members: 10 of its own and members of 30 and 5 make 45.
            costs[at].Microseconds += its.Microseconds;
            costs[at].Bytes += its.Bytes;
        }
        const Cost cost = costs[at];
        // Rows of idle members are gone by now, so this cuts just the group's own. The copy still
        // carries its bytes up to the parent.
        if (cost.Microseconds == 0) costs.resize(at);
        return cost;
    };
    for (const auto& slot : state_->Systems)
        if (!slot->HasGroup) add(add, *slot, 0);
    return costs;
}

std::string World::Times() {
    std::string lines;
    // Costs resets the counters, so this also starts a new span for the next call of either.
    for (const Cost& cost : Costs())
        lines += fmt::format("{:10.1f}  {:{}}{}\n", cost.Microseconds, "", cost.Depth * 2, cost.Name);
    return lines;
}

void World::TraceTo(HashTrace* trace) { state_->Trace = trace; }

void HashTrace::Add(uint64_t frame, std::string_view system, const EntityManager& entities) {
    WorldHash now = WorldHash::Of(entities);
    // A system that changed nothing leaves no line. The first call compares with an empty hash, so
    // its line lists the components present.
    if (now.Total == last_.Total) return;
    std::string& line = lines_.emplace_back(fmt::format("frame {} {}:", frame, system));
    for (const WorldHash::Part& part : now.Parts) {
        if (std::ranges::find(last_.Parts, part) == last_.Parts.end())
            line += fmt::format(" {} {:016x}", ShortName(part.Component), part.Value);
    }
    last_ = std::move(now);
}

std::string HashTrace::FirstDifference(const HashTrace& other) const {
    const auto [mine, theirs] = std::ranges::mismatch(lines_, other.lines_);
    const bool ended = mine == lines_.end(), otherEnded = theirs == other.lines_.end();
    if (ended && otherEnded) return "";
    return fmt::format("{}\n{}", ended ? "the end" : *mine, otherEnded ? "the end" : *theirs);
}

bool HashTrace::Save(const std::string& path) const {
    std::ofstream file(path);
    for (const std::string& line : lines_) file << line << '\n';
    return file.flush().good();
}

}  // namespace engine
