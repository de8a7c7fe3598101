#pragma once

#include "engine/hosting/Http.h"
#include "engine/services/Services.h"

namespace engine {

struct Session {
    std::string User, Token;
};

// One call of a service, from its making to its end.
struct ServiceJob {
    ServiceCall Kind;
    std::string Method = "POST", Path, Body;
    std::shared_ptr<Session> As;  // whose token it carries, also if somebody else signs in meanwhile
    std::string Refusal;          // if there is one, the job fails with it unsent
    std::function<void(TaskState, const HttpResponse&)> End;
};

void StartJob(ServiceJob job);

// `read` makes the result of an answer that has not failed, and throws a std::bad_optional_access at one that it does not
// understand.
template <typename T>
Task<T> StartTask(ServiceJob job, T (*read)(const HttpResponse&)) {
    const Task<T> task;
    job.End = [task, read](TaskState state, const HttpResponse& response) {
        if (state != TaskState::Completed) return task.End(state, {}, response.Error);
        T result;
        try {
            result = read(response);
        } catch (const std::bad_optional_access&) {
            return task.End(TaskState::Failed, {}, "The service's answer cannot be understood");
        }
        task.End(state, std::move(result), {});
    };
    StartJob(std::move(job));
    return task;
}

// A job that sends the machine's key, and the user if one is named.
ServiceJob JobWithKey(ServiceCall kind, std::string path, const std::string& user = {});
// A job in the name of the current user.
ServiceJob JobOfUser(ServiceJob job);

}  // namespace engine
