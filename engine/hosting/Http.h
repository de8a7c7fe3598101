#pragma once

#include <functional>
#include <memory>
#include <string>

namespace engine {

struct HttpRequest {
    std::string Method = "GET";
    std::string Url;  // http or https; what a player typed goes through UrlEscaped
    std::string Body;
    std::string ContentType = "application/json";  // of a body
    std::string Token;                             // travels as "Authorization: Bearer ..."
    float Timeout = 10;                            // real seconds of silence
};

struct HttpResponse {
    int Status = 0;  // 0: it was not delivered
    std::string Body;
    std::string Error;  // empty unless it failed

    bool Failed() const { return Status == 0 || Status >= 400; }
};

// A request on its way. It ends on the main thread, at the beginning of a frame of the peer that sent it. Destroying
// the call drops the request, so a routine that is stopped leaves nothing behind.
//
//     const HttpCall call({.Url = apiUrl + "/Status"});
//     co_await Until([&] { return call.IsDone(); });
//     if (call.Response().Failed()) Log::Error("{}", call.Response().Error);
class HttpCall {
public:
    explicit HttpCall(HttpRequest request);
    HttpCall(HttpCall&&) noexcept;
    HttpCall& operator=(HttpCall&&) noexcept;
    ~HttpCall();

    bool IsDone() const;
    const HttpResponse& Response() const;  // once it is done
    // Blocks until it is done, or for so many real seconds. This is for the end of the program, when no frame follows.
    bool Wait(double seconds);

    struct State;

private:
    std::shared_ptr<State> state_;
};

// Sends and blocks, on any thread: for servers, tools and tests.
HttpResponse Fetch(const HttpRequest& request);

// Blocks until the answers to the peer's calls have arrived. A test in simulated time calls it between two frames, so that
// every answer takes one frame however slow the machine is.
void WaitForHttpCalls(double seconds = 30);

// While it lives, the current peer's calls reach no network: the function answers them, and they end in the next frame.
class HttpStandIn {
public:
    explicit HttpStandIn(std::function<HttpResponse(const HttpRequest&)> answer);
    ~HttpStandIn();
    HttpStandIn(const HttpStandIn&) = delete;
};

}  // namespace engine
