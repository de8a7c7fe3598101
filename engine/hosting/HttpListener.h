#pragma once

#include "engine/base/Json.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace engine {

struct HttpQuestion {
    std::vector<std::string> Arguments;  // what stood at each * of the route, unescaped
    std::string Body;
    std::string Encoding;  // of the body, as its Content-Type names it, in small letters: "utf-8". Empty when it names none
    std::string Token;     // of "Authorization: Bearer ..."
    std::string Sender;    // the IP address

    std::optional<std::string> Text() const;  // the body in UTF-8. None when it isn't in its encoding, or that is an odd one
};

struct HttpAnswer {
    int Status = 200;
    std::string Body;
    std::string ContentType = "text/plain; charset=utf-8";

    static HttpAnswer Of(const Json& json, int status = 200) { return {status, json.Write(), "application/json"}; }
};

struct HttpRoute {
    std::string Method;
    std::string Path;  // "/users/*/Stats": a * stands for one segment
    // Runs on the listener's threads, several at once. What it throws is logged, and answered with 500.
    std::function<HttpAnswer(const HttpQuestion&)> Answer;
};

struct HttpListenerSettings {
    std::string Host = "127.0.0.1";
    int Port = 0;                   // 0: a free one
    size_t LargestBody = 64 << 10;  // bytes; more is answered with 413
    float Patience = 5;             // seconds in which a request must have arrived whole
    int MostConnections = 256;      // at once; more are closed
    int MostOfOneSender = 64;
};

// An HTTP server. It answers from its making to its end; what no route takes gets 404. No request ends it.
class HttpListener {
public:
    // Throws a std::runtime_error when the address cannot be had.
    HttpListener(const HttpListenerSettings& settings, std::vector<HttpRoute> routes);
    ~HttpListener();  // waits for the answers that are being made

    int Port() const;
    std::string Address() const;  // "http://127.0.0.1:5226"

private:
    class Server;
    std::unique_ptr<Server> server_;
};

}  // namespace engine
