#include "engine/hosting/http/Fetch.h"

#include "engine/hosting/Url.h"

#include <fmt/core.h>
#include <httplib.h>

namespace engine {

namespace {

constexpr size_t LargestAnswer = 16 << 20;

// The library matches status lines with a recursive regular expression, so a long one overflows the stack, and it bounds no
// headers. This stream ends such an answer, and one that begins with 100, after which another status line would come.
class GuardedStream final : public httplib::Stream {
public:
    GuardedStream(httplib::Stream& plain, SSL* secure) : plain_(plain), secure_(secure) {}

    bool is_readable() const override { return (secure_ && SSL_pending(secure_) > 0) || plain_.is_readable(); }
    bool is_writable() const override { return plain_.is_writable(); }
    ssize_t read(char* bytes, size_t most) override {
        const ssize_t count = secure_ ? SSL_read(secure_, bytes, static_cast<int>(most)) : plain_.read(bytes, most);
        return count <= 0 || Admits({bytes, static_cast<size_t>(count)}) ? count : -1;
    }
    ssize_t write(const char* bytes, size_t count) override {
        const ssize_t written = secure_ ? SSL_write(secure_, bytes, static_cast<int>(count)) : plain_.write(bytes, count);
        return written > 0 ? written : -1;
    }
    void get_remote_ip_and_port(std::string&, int&) const override {}
    void get_local_ip_and_port(std::string&, int&) const override {}
    socket_t socket() const override { return plain_.socket(); }

private:
    bool Admits(std::string_view bytes) {
        constexpr size_t LongestStatusLine = 256;
        received_ += bytes.size();
        if (statusLine_.ends_with('\n')) return received_ <= 2 * LargestAnswer;
        const size_t end = bytes.find('\n');
        statusLine_ += end == std::string_view::npos ? bytes : bytes.substr(0, end + 1);
        return statusLine_.size() <= LongestStatusLine && statusLine_.find(" 100") != std::size("HTTP/1.1") - 1;
    }

    httplib::Stream& plain_;
    SSL* const secure_;  // null without https
    std::string statusLine_;
    size_t received_ = 0;
};

template <typename Client>
class Guarded final : public Client {
    using Client::Client;

    bool process_socket(const typename Client::Socket& socket, std::function<bool(httplib::Stream&)> exchange) override {
        const auto guard = [&](httplib::Stream& plain) {
            GuardedStream stream(plain, socket.ssl);
            return exchange(stream);
        };
        return httplib::detail::process_client_socket(socket.sock, this->read_timeout_sec_, this->read_timeout_usec_,
                                                      this->write_timeout_sec_, this->write_timeout_usec_, guard);
    }
};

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
    std::unique_ptr<httplib::ClientImpl> client;
    if (url.IsSecure) client = std::make_unique<Guarded<httplib::SSLClient>>(url.Host, url.Port);
    else client = std::make_unique<Guarded<httplib::ClientImpl>>(url.Host, url.Port);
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
