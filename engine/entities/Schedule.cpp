#include "engine/entities/Schedule.h"

#include "engine/base/CrashReport.h"
#include "engine/base/Log.h"
#include "engine/entities/Misuse.h"
#include "engine/entities/World.h"

#include <stdexcept>

namespace engine {

// ---- System

System::System() : slot_(static_cast<SystemSlot&>(*QueryScope::Current())) {}

std::string_view System::Name() const { return slot_.Type->Name(); }
World& System::GetWorld() const { return slot_.In->Self; }
EntityManager& System::Entities() const { return slot_.In->Entities; }
const FrameTime& System::Time() const { return slot_.In->Time; }
CommandBuffer& System::Commands(CommandPoint point) const { return GetWorld().Commands(point, Name()); }

Entity System::Self() const {
    if (!slot_.Self) slot_.Self = Entities().Create(SystemTag{});
    return slot_.Self;
}

void System::Require(const ComponentType& singleton) { slot_.RequiredSingletons.push_back(&singleton); }

detail::SingletonMember::SingletonMember(const ComponentType& type, bool isRequired) {
    if (!QueryScope::Current()) throw Misuse(fmt::format("the singleton {} is not a member of a system", type.Name));
    auto& slot = static_cast<SystemSlot&>(*QueryScope::Current());
    slot.Singletons.push_back(this);
    if (isRequired) slot.RequiredSingletons.push_back(&type);
}

// ---- SystemSlot

void SystemSlot::Create() {
    QueryScope::Binding binding(*this);
    Object = Type->IsGroup() ? detail::MakeSystem<Group>() : Type->Make();
    Object.Base->OnCreate();
}

bool SystemSlot::IsDue() const {
    if (!Object.Base->Enabled || !Matches()) return false;
    for (const ComponentType* type : RequiredSingletons)
        if (!In->Entities.HasSingle(*type)) return false;
    return true;
}

void SystemSlot::Update() {
    if (!IsDue()) return Stop();
    if (Type->IsGroup()) {
        IsRunning = true;
        return Object.Base->OnUpdate();
    }

    const CrashNote note(*Type->Id);
    const auto start = std::chrono::steady_clock::now();
    for (detail::SingletonMember* singleton : Singletons) singleton->Fetch(In->Entities);
    try {
        if (!IsRunning) {
            IsRunning = true;
            Object.Base->OnStartRunning();
        }
        Object.Base->OnUpdate();
        LastError.clear();
    } catch (const std::runtime_error& error) {
        // Files, devices, content: the rest of the city goes on. Mistakes in our code (std::logic_error) do get out.
        if (LastError != error.what()) Log::Error("{}: {}", Type->Name(), error.what());
        LastError = error.what();
    }
    for (detail::SingletonMember* singleton : Singletons) singleton->Release();
    EndRun();
    Spent += std::chrono::steady_clock::now() - start;
    if (In->Trace) In->Trace->Add(In->Time.Frame, Type->Name(), In->Entities);
}

void SystemSlot::Stop() {
    if (!IsRunning) return;
    IsRunning = false;
    Object.Base->OnStopRunning();
}

void SystemSlot::Destroy() {
    Stop();
    Object.Base->OnDestroy();
}

std::vector<SystemSlot*> SystemSlot::Members() const {
    if (!Type->IsGroup()) return {};
    return static_cast<const Group*>(Object.Base)->Members();
}

// ---- Group

void Group::Add(SystemSlot& member) {
    members_.push_back(&member);
    member.HasGroup = true;
    isSorted_ = false;
}

std::vector<SystemSlot*> Group::Members() const {
    if (isSorted_) return order_;
    std::vector<const SystemType*> types;
    for (const SystemSlot* member : members_) types.push_back(member->Type);
    std::vector<SystemSlot*> order;
    for (int index : OrderOfUpdate(Name(), types)) order.push_back(members_[index]);
    return order;
}

void Group::OnUpdate() {
    if (!isSorted_) order_ = Members();
    isSorted_ = true;
    if (step_ == 0) return UpdateMembers();

    FrameTime& time = slot_.In->Time;
    const FrameTime frame = time;
    if (!steps_) steps_.emplace(frame.Elapsed - frame.Delta);
    time.Delta = time.UnscaledDelta = step_;
    while (steps_->Next(frame.Elapsed, step_)) {
        time.Elapsed = steps_->Elapsed();
        UpdateMembers();
    }
    time = frame;
}

// Who joins the group meanwhile waits for its next update.
void Group::UpdateMembers() {
    for (SystemSlot* member : order_) member->Update();
}

void Group::OnStopRunning() {
    for (SystemSlot* member : members_) member->Stop();
}

// ---- WorldState

SystemSlot* WorldState::Find(SystemId id) const {
    const auto found = ById.find(id);
    return found == ById.end() ? nullptr : found->second;
}

Group* WorldState::FindGroup(SystemId id) const {
    const SystemSlot* slot = Find(id);
    if (slot && !slot->Type->IsGroup()) throw std::logic_error(fmt::format("{} is a system, not a group", *id));
    return slot ? static_cast<Group*>(slot->Object.Base) : nullptr;
}

SystemSlot& WorldState::Add(const SystemType& type) {
    SystemSlot& slot = *Systems.emplace_back(std::make_unique<SystemSlot>());
    slot.In = this;
    slot.Type = &type;
    slot.Entities = &Entities;
    slot.Owner = type.Name();
    ById[type.Id] = &slot;
    try {
        slot.Create();
    } catch (...) {
        ById.erase(type.Id);
        std::erase_if(Systems, [&](const auto& system) { return system.get() == &slot; });
        throw;
    }
    return slot;
}

}  // namespace engine
