#include "engine/hosting/http/Fetch.h"

#include "engine/hosting/Url.h"

#include <fmt/core.h>
#include <httplib.h>

namespace engine {

namespace {

constexpr size_t LargestAnswer = 16 << 20;

std::string ReasonOf(httplib::Error error) {
    switch (error) {
        case httplib::Error::Connection:
        case httplib::Error::ConnectionTimeout:
            return "cannot be reached";
        case httplib::Error::Canceled:
            return "sends too much";
        case httplib::Error::SSLConnection:
        case httplib::Error::SSLLoadingCerts:
        case httplib::Error::SSLServerVerification:
            return "cannot be trusted";
        default:
            return "does not answer";
    }
}

httplib::Request Translated(const HttpRequest& request, const Url& url) {
    httplib::Request sent;
    sent.method = request.Method;
    sent.path = url.Path;
    sent.body = request.Body;
    if (!request.Body.empty()) sent.set_header("Content-Type", request.ContentType);
    if (!request.Token.empty()) sent.set_header("Authorization", "Bearer " + request.Token);
    return sent;
}

std::unique_ptr<httplib::ClientImpl> ClientFor(const Url& url, float timeout) {
    auto client = url.IsSecure ? std::make_unique<httplib::SSLClient>(url.Host, url.Port)
                               : std::make_unique<httplib::ClientImpl>(url.Host, url.Port);
    const std::chrono::milliseconds patience(static_cast<int64_t>(timeout * 1000));
    client->set_connection_timeout(patience);
    client->set_read_timeout(patience);
    client->set_write_timeout(patience);
    client->set_tcp_nodelay(true);
    client->set_url_encode(false);
    return client;
}

}  // namespace

void Breaker::Watch(int socket) {
    const std::lock_guard lock(mutex_);
    if (socket_ >= 0) ::close(socket_);
    socket_ = socket < 0 ? -1 : ::fcntl(socket, F_DUPFD_CLOEXEC, 0);
    if (isBroken_ && socket_ >= 0) ::shutdown(socket_, SHUT_RDWR);
}

void Breaker::Break() {
    const std::lock_guard lock(mutex_);
    isBroken_ = true;
    if (socket_ >= 0) ::shutdown(socket_, SHUT_RDWR);
}

HttpResponse Fetch(const HttpRequest& request, Breaker& breaker) {
    // The library writes to closed connections in a way that would end the process.
    [[maybe_unused]] static const auto before = std::signal(SIGPIPE, SIG_IGN);

    const std::optional<Url> url = Url::Parse(request.Url);
    if (!url) return {.Error = fmt::format("\"{}\" is no http or https address", request.Url)};
    const auto client = ClientFor(*url, request.Timeout);
    client->set_socket_options([&](int socket) { breaker.Watch(socket); });

    HttpResponse response;
    httplib::Request sent = Translated(request, *url);
    sent.content_receiver = [&](const char* bytes, size_t count, uint64_t, uint64_t) {
        return response.Body.append(bytes, count).size() <= LargestAnswer;
    };
    const httplib::Result result = client->send(sent);
    breaker.Watch(-1);
    if (!result) return {.Error = fmt::format("{} {}", url->Origin(), ReasonOf(result.error()))};
    response.Status = result->status;
    if (response.Failed()) response.Error = fmt::format("{} {} {}", result->version, result->status, result->reason);
    return response;
}

HttpResponse Fetch(const HttpRequest& request) {
    Breaker unused;
    return Fetch(request, unused);
}

}  // namespace engine
