#include "engine/hosting/HttpListener.h"

#include "engine/base/CrashReport.h"
#include "engine/base/Guarded.h"
#include "engine/hosting/Url.h"

#include <httplib.h>
#include <poll.h>

#include <future>
#include <list>

namespace engine {

namespace {

using Time = std::chrono::steady_clock;

constexpr size_t RoomForHeaders = 16 << 10;

// The library matches a Range header with a recursive regular expression before we can drop it. A long one takes megabytes
// of the thread's stack.
class RangeGuard {
public:
    bool Admits(std::string_view bytes) {
        constexpr size_t LongestRange = 128;
        for (const unsigned char letter : bytes) {
            if (isInBody_) break;
            line_ += static_cast<char>(std::tolower(letter));
            if (line_.size() > LongestRange && line_.starts_with("range:")) return false;
            if (letter == '\n') isInBody_ = std::exchange(line_, {}) == "\r\n";
        }
        return true;
    }

private:
    std::string line_;
    bool isInBody_ = false;
};

// A connection that delivers only so many bytes in so much time. The library by itself bounds neither headers nor chunked
// bodies, and waits anew after every byte.
class BoundedStream final : public httplib::Stream {
public:
    BoundedStream(int socket, size_t bytes, float seconds)
        : socket_(socket), bytesLeft_(bytes), patience_(static_cast<int>(seconds * 1000)) {
        WaitAnew();
    }

    std::string BodyEncoding;  // of the request that it brings

    void WaitAnew() { deadline_ = Time::now() + patience_; }

    // Closing with unread bytes resets the connection, and the client may then never see why it was refused.
    void Linger() {
        ::shutdown(socket_, SHUT_WR);
        while (Fill()) {
        }
    }

    bool is_readable() const override { return !unread_.empty() || Await(POLLIN); }
    bool is_writable() const override { return true; }
    ssize_t read(char* bytes, size_t most) override {
        if (bytesLeft_ == 0 || (unread_.empty() && !Fill())) return -1;
        const size_t count = unread_.copy(bytes, std::min(most, bytesLeft_));
        unread_.remove_prefix(count);
        bytesLeft_ -= count;
        return ranges_.Admits({bytes, count}) ? static_cast<ssize_t>(count) : -1;
    }
    ssize_t write(const char* bytes, size_t count) override {
        return Await(POLLOUT) ? ::send(socket_, bytes, count, MSG_NOSIGNAL | MSG_DONTWAIT) : -1;
    }
    void get_remote_ip_and_port(std::string&, int&) const override {}
    void get_local_ip_and_port(std::string&, int&) const override {}
    socket_t socket() const override { return socket_; }

private:
    bool Await(short event) const {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline_ - Time::now()).count();
        pollfd wish{.fd = socket_, .events = event};
        return left > 0 && ::poll(&wish, 1, static_cast<int>(left)) > 0;
    }
    bool Fill() {
        const ssize_t count = Await(POLLIN) ? ::recv(socket_, block_, sizeof block_, MSG_DONTWAIT) : -1;
        if (count > 0) unread_ = {block_, static_cast<size_t>(count)};
        return count > 0;
    }

    int socket_;
    size_t bytesLeft_;
    std::chrono::milliseconds patience_;
    Time::time_point deadline_;
    char block_[16384];
    std::string_view unread_;
    RangeGuard ranges_;
};

std::string_view TakeSegment(std::string_view& path) {
    const std::string_view segment = path.substr(0, path.find('/', 1));
    path.remove_prefix(segment.size());
    return segment;
}

// The path is cut before it is unescaped, so an argument may hold a slash.
std::optional<std::vector<std::string>> Match(std::string_view pattern, std::string_view path) {
    std::vector<std::string> arguments;
    while (!pattern.empty() || !path.empty()) {
        const std::string_view wanted = TakeSegment(pattern), given = TakeSegment(path);
        if (wanted == "/*" && given.size() > 1) arguments.push_back(UrlUnescaped(given.substr(1)));
        else if (wanted != given) return std::nullopt;
    }
    return arguments;
}

// Of "application/json; charset=UTF-8".
std::string EncodingOf(const httplib::Request& request) {
    constexpr std::string_view Mark = "charset=";
    constexpr size_t LongestName = 40;
    std::string type = request.get_header_value("Content-Type");
    std::ranges::transform(type, type.begin(), [](unsigned char letter) { return std::tolower(letter); });
    const size_t at = type.find(Mark);
    if (at == std::string::npos) return {};
    std::string name = type.substr(at + Mark.size(), LongestName);
    std::erase(name, '"');
    return name.substr(0, name.find_first_of("; \t"));
}

// Leaves the library nothing to do but to read the body: no unpacking, forms, ranges or patterns, all of which a stranger
// could make expensive.
void Simplify(httplib::Request& request) {
    for (const char* name : {"Content-Encoding", "Accept-Encoding", "Content-Type"}) request.headers.erase(name);
    if (!request.has_header("Content-Length") && !request.has_header("Transfer-Encoding"))
        request.set_header("Content-Length", "0");
    request.ranges.clear();
    request.path = "/";
}

std::string TokenOf(const httplib::Request& request) {
    constexpr std::string_view Scheme = "Bearer ";
    const std::string value = request.get_header_value("Authorization");
    return value.starts_with(Scheme) ? value.substr(Scheme.size()) : "";
}

std::string TextOf(const sockaddr_storage& address, socklen_t length) {
    char host[NI_MAXHOST] = "";
    ::getnameinfo(reinterpret_cast<const sockaddr*>(&address), length, host, sizeof host, nullptr, 0, NI_NUMERICHOST);
    return host;
}

// The library's default lets a second server share the port.
void SetListening(int socket) {
    const int yes = 1;
    ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
}

}  // namespace

// The library reads and writes the messages. The connections are ours: each has a thread and carries one request, so a
// slow client holds up nobody else.
class HttpListener::Server : httplib::Server {
public:
    Server(const HttpListenerSettings& settings, std::vector<HttpRoute> routes)
        : Settings(settings), routes_(std::move(routes)) {
        const Handler respond = [this](const httplib::Request& request, httplib::Response& response) {
            const HttpAnswer answer = Answer(request);
            response.status = answer.Status;
            response.set_content(answer.Body, answer.ContentType);
        };
        Get("/", respond).Post("/", respond).Put("/", respond).Patch("/", respond).Delete("/", respond);
        set_payload_max_length(Settings.LargestBody);
        set_socket_options(SetListening);
        set_tcp_nodelay(true);
        Bind();
        acceptor_ = std::thread([this] { Accept(); });
    }

    ~Server() override {
        isEnding_ = true;
        ::shutdown(svr_sock_, SHUT_RDWR);
        acceptor_.join();
        for (const Connection& connection : connections_) ::shutdown(connection.Socket, SHUT_RD);
        connections_.clear();
        ::close(svr_sock_);
    }

    HttpListenerSettings Settings;

private:
    struct Connection {
        int Socket;
        std::string Sender;
        std::future<void> Served;

        ~Connection() {
            if (Served.valid()) Served.wait();
            ::close(Socket);
        }
        bool HasEnded() const { return !Served.valid() || Served.wait_for(Time::duration()) == std::future_status::ready; }
    };

    void Bind() {
        errno = EADDRNOTAVAIL;
        const int port = Settings.Port == 0                           ? bind_to_any_port(Settings.Host)
                         : bind_to_port(Settings.Host, Settings.Port) ? Settings.Port
                                                                      : -1;
        if (port < 0) {
            throw std::runtime_error(
                fmt::format("Nothing can listen on port {} of {}: {}", Settings.Port, Settings.Host, std::strerror(errno)));
        }
        Settings.Port = port;
        ::listen(svr_sock_, SOMAXCONN);  // the library's backlog is 5
    }

    void Accept() {
        CrashStack crashStack;
        while (!isEnding_) {
            sockaddr_storage address;
            socklen_t length = sizeof address;
            const int socket = ::accept4(svr_sock_, reinterpret_cast<sockaddr*>(&address), &length, SOCK_CLOEXEC);
            connections_.remove_if([](const Connection& one) { return one.HasEnded(); });
            if (socket >= 0) RunGuarded("A connection", [&] { Admit(socket, TextOf(address, length)); });
            else if (!isEnding_) std::this_thread::sleep_for(std::chrono::milliseconds(10));  // out of descriptors, perhaps
        }
    }

    void Admit(int socket, const std::string& sender) {
        if (std::ssize(connections_) >= Settings.MostConnections ||
            std::ranges::count(connections_, sender, &Connection::Sender) >= Settings.MostOfOneSender) {
            ::close(socket);
            return;
        }
        Connection& connection = connections_.emplace_back(socket, sender);
        connection.Served = std::async(std::launch::async, [this, socket, sender] { Serve(socket, sender); });
    }

    void Serve(int socket, const std::string& sender) {
        CrashStack crashStack;
        BoundedStream stream(socket, Settings.LargestBody + RoomForHeaders, Settings.Patience);
        serving = &stream;
        bool isClosed = false;
        process_request(stream, /*close_connection=*/true, isClosed, [&](httplib::Request& request) {
            stream.BodyEncoding = EncodingOf(request);
            Simplify(request);
            request.remote_addr = sender;
        });
        stream.Linger();
    }

    HttpAnswer Answer(const httplib::Request& request) const {
        HttpAnswer answer{500, "The server has failed"};
        RunGuarded("Answering a request", [&] { answer = Route(request); });
        serving->WaitAnew();  // the time that the answer took is not the client's
        return answer;
    }

    HttpAnswer Route(const httplib::Request& request) const {
        if (request.body.size() > Settings.LargestBody) return {413, "The request is too large"};
        const std::string path = request.target.substr(0, request.target.find('?'));
        for (const HttpRoute& route : routes_) {
            if (route.Method != request.method) continue;
            if (auto arguments = Match(route.Path, path)) {
                return route.Answer(
                    {std::move(*arguments), request.body, serving->BodyEncoding, TokenOf(request), request.remote_addr});
            }
        }
        return {404, "There is nothing here"};
    }

    static inline thread_local BoundedStream* serving = nullptr;
    const std::vector<HttpRoute> routes_;
    std::atomic<bool> isEnding_ = false;
    std::list<Connection> connections_;  // the acceptor's
    std::thread acceptor_;
};

HttpListener::HttpListener(const HttpListenerSettings& settings, std::vector<HttpRoute> routes)
    : server_(std::make_unique<Server>(settings, std::move(routes))) {}

HttpListener::~HttpListener() = default;

int HttpListener::Port() const { return server_->Settings.Port; }

std::string HttpListener::Address() const { return Url{.Host = server_->Settings.Host, .Port = Port()}.Origin(); }

}  // namespace engine
