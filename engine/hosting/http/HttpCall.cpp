#include "engine/base/FramePoints.h"
#include "engine/base/Peer.h"
#include "engine/hosting/http/Fetch.h"

#include <cassert>
#include <future>

namespace engine {

using Time = std::chrono::steady_clock;

struct HttpCall::State {
    Breaker Connection;
    std::future<HttpResponse> Coming;  // its destructor waits for the thread
    std::optional<HttpResponse> Response;

    // Breaking first keeps the wait in the future's destructor short. `Connection` is declared
    // before `Coming` and so outlives the thread that refers to it.
    ~State() { Connection.Break(); }

    // `Response` is asked first because `get` leaves a future that must not be waited on again.
    bool HasArrived(Time::time_point until) const {
        return Response || Coming.wait_until(until) != std::future_status::timeout;
    }
    bool Finish(Time::time_point until) {
        if (!Response && HasArrived(until)) Response = Coming.get();
        return Response.has_value();
    }
};

namespace {

// A dropped call stays here until its thread has ended, so that dropping never blocks.
PerPeer<std::vector<std::shared_ptr<HttpCall::State>>> openCalls;
PerPeer<std::function<HttpResponse(const HttpRequest&)>> standIn;

Time::time_point In(double seconds) {
    return Time::now() + std::chrono::duration_cast<Time::duration>(std::chrono::duration<double>(seconds));
}

std::future<HttpResponse> Send(HttpRequest request, Breaker& breaker) {
    return std::async(std::launch::async, [request = std::move(request), &breaker] { return Fetch(request, breaker); });
}

std::future<HttpResponse> AskStandIn(const HttpRequest& request) {
    HttpResponse response = (*standIn)(request);
    if (response.Failed() && response.Error.empty()) response.Error = "HTTP/1.1 " + std::to_string(response.Status);
    std::promise<HttpResponse> answer;
    answer.set_value(std::move(response));
    return answer.get_future();
}

void FinishHttpCalls() {
    // The clock's epoch has long passed, so this only looks and never waits.
    std::erase_if(*openCalls, [](const auto& call) { return call->Finish(Time::time_point()); });
}
AT_FRAME_POINT(Begin, 20, FinishHttpCalls);

}  // namespace

HttpCall::HttpCall(HttpRequest request) : state_(std::make_shared<State>()) {
    state_->Coming = *standIn ? AskStandIn(request) : Send(std::move(request), state_->Connection);
    openCalls->push_back(state_);
}

HttpCall::HttpCall(HttpCall&&) noexcept = default;

HttpCall& HttpCall::operator=(HttpCall&& other) noexcept {
    std::swap(state_, other.state_);
    return *this;
}

HttpCall::~HttpCall() {
    if (state_) state_->Connection.Break();
}

bool HttpCall::IsDone() const { return state_->Response.has_value(); }

const HttpResponse& HttpCall::Response() const {
    assert(IsDone());
    return *state_->Response;
}

bool HttpCall::Wait(double seconds) { return state_->Finish(In(seconds)); }

void WaitForHttpCalls(double seconds) {
    const Time::time_point until = In(seconds);
    // All calls share one deadline: of 2 s, a first call that takes 1.5 s leaves 0.5 s for the
    // rest. Responses are still taken by `Finish` later.
    for (const auto& call : *openCalls) call->HasArrived(until);
}

HttpStandIn::HttpStandIn(std::function<HttpResponse(const HttpRequest&)> answer) { *standIn = std::move(answer); }
HttpStandIn::~HttpStandIn() { *standIn = nullptr; }

}  // namespace engine
