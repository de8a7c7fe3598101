#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace engine {

enum class TaskState { Running, Cancelled, Failed, Completed };

// Work of a service that ends later: on the main thread, at the beginning of a frame, and never inside the call that
// began it. The work goes on when the task is dropped. Copies show the same task.
//
//     const Task<HostedUser> task = HostedAuth::SignInAnonymously();
//     co_await Until([&] { return task.IsDone(); });
template <typename T>
class Task {
public:
    TaskState State() const { return shared_->State; }
    bool IsDone() const { return State() != TaskState::Running; }
    bool IsCancelled() const { return State() == TaskState::Cancelled; }
    bool IsFailed() const { return State() == TaskState::Failed; }
    bool IsCompleted() const { return State() == TaskState::Completed; }
    const std::string& Error() const { return shared_->Error; }  // of one that failed
    const T& Result() const { return shared_->Result; }          // of one that completed

    // Calls when it ends, or at once if it has. Whoever listened may be gone by then: capture a Ref, not `this`.
    void Then(std::function<void(const Task&)> next) const {
        if (IsDone()) next(*this);
        else shared_->Next.push_back(std::move(next));
    }

    // For whoever does the work.
    void End(TaskState state, T result, std::string error) const {
        shared_->State = state;
        shared_->Result = std::move(result);
        shared_->Error = std::move(error);
        for (const auto& next : std::exchange(shared_->Next, {})) next(*this);
    }

private:
    struct Shared {
        TaskState State = TaskState::Running;
        T Result{};
        std::string Error;
        std::vector<std::function<void(const Task&)>> Next;
    };
    std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

}  // namespace engine
