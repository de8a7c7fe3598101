/*
 * Serves HTTP by matching each request against a list of routes and sending back what the route's
 * function returns. `Server` opens the socket itself and hands it to libmicrohttpd, whose threads
 * call `Admit`, `Note` and `Take`; once a request is whole, `Take` passes it to `Answer`, which
 * calls `Route`. The table of open connections is shared with a watcher thread that shuts down
 * those past their deadline. Destruction depends on that table becoming empty before the library
 * is stopped.
 */
#include "engine/hosting/HttpListener.h"

#include "engine/base/CrashReport.h"
#include "engine/base/Guarded.h"
#include "engine/base/LogCausedBy.h"
#include "engine/hosting/Url.h"

#include <fmt/core.h>
#include <microhttpd.h>
#include <netdb.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <thread>
#include <unordered_map>

namespace engine {

namespace {

constexpr size_t RoomForHeaders = 16 << 10;  // the library answers more with 431

// Cuts off the first segment together with its leading slash, which is why the search begins at 1:
// "/scores/7" gives "/scores" and leaves "/7". An empty path gives an empty segment.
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

std::string HeaderOf(MHD_Connection* connection, const char* name) {
    const char* found = MHD_lookup_connection_value(connection, MHD_HEADER_KIND, name);
    const std::string_view value = found ? found : "";
    // For a missing or blank value the search gives `npos`, and adding 1 wraps it to 0, so the
    // result is empty.
    return std::string(value.substr(0, value.find_last_not_of(" \t") + 1));
}

// Of "application/json; charset=UTF-8".
std::string EncodingOf(MHD_Connection* connection) {
    constexpr std::string_view Mark = "charset=";
    constexpr size_t LongestName = 40;
    std::string type = HeaderOf(connection, "Content-Type");
    std::ranges::transform(type, type.begin(), [](unsigned char letter) { return std::tolower(letter); });
    const size_t at = type.find(Mark);
    if (at == std::string::npos) return {};
    // The type is in lower case by now. From `text/plain; charset="UTF-8"; a=b` this cuts
    // `"utf-8"; a=b`; without quotes and from the semicolon on, `utf-8` is left.
    std::string name = type.substr(at + Mark.size(), LongestName);
    std::erase(name, '"');
    return name.substr(0, name.find_first_of("; \t"));
}

std::string TokenOf(MHD_Connection* connection) {
    constexpr std::string_view Scheme = "Bearer ";
    const std::string value = HeaderOf(connection, "Authorization");
    return value.starts_with(Scheme) ? value.substr(Scheme.size()) : "";
}

std::string SenderOf(MHD_Connection* connection) {
    const sockaddr* address = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CLIENT_ADDRESS)->client_addr;
    // The numeric form needs no name lookup, which could hold up the answer.
    char host[NI_MAXHOST] = "";
    ::getnameinfo(address, address->sa_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in), host, sizeof host,
                  nullptr, 0, NI_NUMERICHOST);
    return host;
}

// Segments of a path are unescaped one by one, so the library leaves it as it is.
size_t LeaveEscaped(void*, MHD_Connection*, char* text) { return std::strlen(text); }

// Binds the socket to the first address of the host that can be had, or gives -1.
int ListeningSocket(const std::string& host, int port) {
    const addrinfo wish{.ai_flags = AI_PASSIVE, .ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    // `getaddrinfo` reports failure by its result and need not set `errno`, from which the
    // constructor takes the reason for its message.
    errno = EADDRNOTAVAIL;
    if (::getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wish, &found) != 0) return -1;
    int listening = -1;
    for (const addrinfo* one = found; one && listening < 0; one = one->ai_next) {
        const int socket = ::socket(one->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        // Allows binding again soon after a restart, while old connections from the same port
        // still linger in the system.
        const int yes = 1;
        ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
        // If no socket could be made, `bind` fails on -1 as well, so the loop just goes on to the
        // next address.
        if (::bind(socket, one->ai_addr, one->ai_addrlen) == 0 && ::listen(socket, SOMAXCONN) == 0) listening = socket;
        else if (socket >= 0) ::close(socket);
    }
    ::freeaddrinfo(found);
    return listening;
}

// When none are left, the library tries to accept connections without a pause.
void AllowDescriptors(int more) {
    rlimit most{};
    ::getrlimit(RLIMIT_NOFILE, &most);
    // Only the soft limit rises, as an ordinary process may not go beyond the hard one. With 1024
    // now, 200 more and a hard limit of 4096, it becomes 1224.
    most.rlim_cur = std::min(most.rlim_max, most.rlim_cur + static_cast<rlim_t>(more));
    ::setrlimit(RLIMIT_NOFILE, &most);
}

// Asks the system, because port 0 in the settings means that it has chosen one.
int PortOf(int socket) {
    sockaddr_in6 address{};  // the port lies at the same place in those of both kinds
    socklen_t length = sizeof address;
    ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length);
    return ntohs(address.sin6_port);
}

}  // namespace

// The library reads and writes the messages. Each connection has a thread and carries one request, so a slow client holds up
// nobody else. The library's own time limit begins anew with every byte, so another thread ends what has not arrived whole.
class HttpListener::Server {
public:
    // The order matters: the library may call back as soon as it starts, so the port is settled
    // and all members exist before that. The watcher starts last, so a constructor that throws
    // leaves no thread to join.
    Server(const HttpListenerSettings& settings, std::vector<HttpRoute> routes)
        : Settings(settings), routes_(std::move(routes)) {
        AllowDescriptors(Settings.MostConnections);
        const int socket = ListeningSocket(Settings.Host, Settings.Port);
        if (socket >= 0) Settings.Port = PortOf(socket);
        if (socket >= 0) daemon_ = Start(socket);
        if (!daemon_) {
            // Read before `close`, which may overwrite `errno`.
            const std::string reason = std::strerror(errno);
            if (socket >= 0) ::close(socket);
            throw std::runtime_error(
                fmt::format("Nothing can listen on port {} of {}: {}", Settings.Port, Settings.Host, reason));
        }
        watcher_ = std::thread([this] { EndLateRequests(); });
    }

    // Answers that are being made are still sent.
    ~Server() {
        // Accepting stops here, but the listening socket is handed back and stays ours to close.
        const int socket = MHD_quiesce_daemon(daemon_);
        {
            const std::lock_guard lock(mutex_);
            isEnding_ = true;
            // Ending only the reading side stops requests that are still arriving, while answers
            // can still go out.
            for (const auto& [_, request] : requests_) ::shutdown(request.Socket, SHUT_RD);
        }
        changed_.notify_all();
        // The watcher returns once the last connection is gone. Until then it still enforces
        // deadlines, so a client that does not read its answer cannot hold up the end forever; a
        // route's function that is still running is waited for.
        watcher_.join();
        MHD_stop_daemon(daemon_);
        ::close(socket);
    }

    HttpListenerSettings Settings;

private:
    using Time = std::chrono::steady_clock;

    // The library keeps a pointer to it as the connection's context. That works because an
    // `unordered_map` does not move its elements when it grows. `Deadline` is shared with the
    // watcher and needs the mutex; `Body` belongs to the connection's own thread.
    struct Request {
        int Socket;
        Time::time_point Deadline;
        std::string Body;
    };

    // The port argument is 0 because the socket is already bound. With `MostConnections` at 100
    // the library's limit is 101, so that `Admit` turns surplus clients away at once.
    MHD_Daemon* Start(int socket) {
        constexpr unsigned Threads = MHD_USE_POLL_INTERNAL_THREAD | MHD_USE_THREAD_PER_CONNECTION | MHD_USE_ITC;
        return MHD_start_daemon(Threads | MHD_USE_SUPPRESS_DATE_NO_CLOCK, 0, Admit, this, Take, this,  //
                                MHD_OPTION_LISTEN_SOCKET, socket,                                      //
                                MHD_OPTION_CONNECTION_LIMIT,
                                static_cast<unsigned>(Settings.MostConnections) + 1,  // at it, the rest would wait
                                MHD_OPTION_PER_IP_CONNECTION_LIMIT, static_cast<unsigned>(Settings.MostOfOneSender),  //
                                MHD_OPTION_CONNECTION_MEMORY_LIMIT, RoomForHeaders,                                   //
                                MHD_OPTION_UNESCAPE_CALLBACK, LeaveEscaped, nullptr,                                  //
                                MHD_OPTION_NOTIFY_CONNECTION, Note, this, MHD_OPTION_END);
    }

    // The library's thread asks before each connection.
    static MHD_Result Admit(void* server, const sockaddr*, socklen_t) {
        Server& self = *static_cast<Server*>(server);
        const std::lock_guard lock(self.mutex_);
        return std::ssize(self.requests_) < self.Settings.MostConnections ? MHD_YES : MHD_NO;
    }

    // Adds a connection when it starts and removes it when it closes. The deadline thus runs from
    // the connection's start and covers the headers, too.
    static void Note(void* server, MHD_Connection* connection, void** request, MHD_ConnectionNotificationCode what) {
        Server& self = *static_cast<Server*>(server);
        const std::lock_guard lock(self.mutex_);
        if (what == MHD_CONNECTION_NOTIFY_STARTED) {
            const int socket = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd;
            *request = &(self.requests_[connection] = {socket, self.Late()});
            // A connection accepted just before the end may register after the destructor has gone
            // through the table, so it is shut here.
            if (self.isEnding_) ::shutdown(socket, SHUT_RD);
        } else {
            self.requests_.erase(connection);
            // The watcher may be waiting for just this entry to go.
            if (self.isEnding_) self.changed_.notify_all();
        }
    }

    Time::time_point Late() const {
        return Time::now() + std::chrono::duration_cast<Time::duration>(std::chrono::duration<float>(Settings.Patience));
    }

    void EndLateRequests() {
        std::unique_lock lock(mutex_);
        // New connections need not wake the watcher. With a patience of 10 s it sleeps 10 s at
        // most, and whatever begins meanwhile is due later than that.
        while (!isEnding_ || !requests_.empty()) {
            const Time::time_point now = Time::now();
            Time::time_point next = Late();  // no deadline that comes up meanwhile lies before it
            for (const auto& [_, request] : requests_) {
                // The shutdown makes the connection's blocked read or write return. The entry
                // stays until `Note` removes it, and an expired deadline does not count for
                // `next`, so the loop does not spin.
                if (request.Deadline <= now) ::shutdown(request.Socket, SHUT_RDWR);
                else next = std::min(next, request.Deadline);
            }
            changed_.wait_until(lock, next);
        }
    }

    // The library calls it with the headers alone, then with each piece of the body, and then without any.
    static MHD_Result Take(void* server, MHD_Connection* connection, const char* path, const char* method, const char*,
                           const char* bytes, size_t* count, void** hasHeaders) {
        Server& self = *static_cast<Server*>(server);
        Request& request =
            *static_cast<Request*>(MHD_get_connection_info(connection, MHD_CONNECTION_INFO_SOCKET_CONTEXT)->socket_context);
        // The library gives a null pointer at first and keeps what is stored there for the
        // request's later calls. Any value but null would do as the mark.
        if (!std::exchange(*hasHeaders, server)) return MHD_YES;
        if (*count == 0) return self.Answer(connection, method, path, request);
        // Checked before appending, so the body never grows beyond the limit; one of exactly that
        // size is still taken.
        if (request.Body.size() + *count > self.Settings.LargestBody) return Refuse(request.Socket);
        // Setting the count to 0 tells the library that the whole piece was used; otherwise it
        // would offer the rest again.
        request.Body.append(bytes, std::exchange(*count, 0));
        return MHD_YES;
    }

    // The library answers only whole requests.
    static MHD_Result Refuse(int socket) {
        // `Content-Length` must match the text after the blank line, which has 24 characters.
        constexpr std::string_view TooLarge =
            "HTTP/1.1 413 Content Too Large\r\nConnection: close\r\nContent-Type: text/plain\r\nContent-Length: 24\r\n\r\n"
            "The request is too large";
        ::send(socket, TooLarge.data(), TooLarge.size(), MSG_NOSIGNAL);
        // Closing with unread bytes resets the connection, and the client may then never see why it was refused.
        ::shutdown(socket, SHUT_WR);
        char unread[4096];
        pollfd wish{.fd = socket, .events = POLLIN};
        // Reads and discards until the client closes. The wait has no limit of its own, but the
        // request's deadline still stands, and the watcher's shutdown ends it.
        while (::poll(&wish, 1, -1) > 0 && ::recv(socket, unread, sizeof unread, MSG_DONTWAIT) > 0) {
        }
        // Makes the library close the connection without an answer of its own.
        return MHD_NO;
    }

    MHD_Result Answer(MHD_Connection* connection, const char* method, const char* path, Request& request) {
        CrashStack crashStack;
        const std::string sender = SenderOf(connection);
        const LogCausedBy cause(sender);
        SetDeadline(request, Time::time_point::max());  // the time that the answer takes is not the client's
        // This answer stands unless `Route` returns and replaces it.
        HttpAnswer answer{500, "The server has failed"};
        RunGuarded("Answering a request", [&] { answer = Route(connection, method, path, std::move(request.Body)); });
        // The client gets the full patience anew for fetching the answer.
        SetDeadline(request, Late());
        // The library sends after this function has returned and `answer` is gone, so it needs a
        // copy.
        MHD_Response* response = MHD_create_response_from_buffer(answer.Body.size(), answer.Body.data(), MHD_RESPMEM_MUST_COPY);
        MHD_add_response_header(response, "Content-Type", answer.ContentType.c_str());
        MHD_add_response_header(response, "Connection", "close");
        const MHD_Result result = MHD_queue_response(connection, static_cast<unsigned>(answer.Status), response);
        // Gives up only our reference; a queued response lives on until it is sent.
        MHD_destroy_response(response);
        return result;
    }

    // The watcher need not be woken: it never sleeps longer than the patience, so it looks again
    // before a newly set deadline passes.
    void SetDeadline(Request& request, Time::time_point deadline) {
        const std::lock_guard lock(mutex_);
        request.Deadline = deadline;
    }

    HttpAnswer Route(MHD_Connection* connection, std::string_view method, std::string_view path, std::string body) const {
        for (const HttpRoute& route : routes_) {
            if (route.Method != method) continue;
            if (auto arguments = Match(route.Path, path)) {
                return route.Answer({std::move(*arguments), std::move(body), EncodingOf(connection), TokenOf(connection),
                                     SenderOf(connection)});
            }
        }
        return {404, "There is nothing here"};
    }

    // Constant, since the connections' threads read it without the mutex.
    const std::vector<HttpRoute> routes_;
    // Guards `requests_`, the deadlines in it and `isEnding_`. It is not held while a route's
    // function runs.
    std::mutex mutex_;
    std::condition_variable changed_;
    std::unordered_map<const MHD_Connection*, Request> requests_;  // one for each connection
    bool isEnding_ = false;
    MHD_Daemon* daemon_ = nullptr;
    std::thread watcher_;
};

HttpListener::HttpListener(const HttpListenerSettings& settings, std::vector<HttpRoute> routes)
    : server_(std::make_unique<Server>(settings, std::move(routes))) {}

// Defined here because destroying the `unique_ptr` needs the complete `Server`.
HttpListener::~HttpListener() = default;

int HttpListener::Port() const { return server_->Settings.Port; }

// Combines the host as it was set with the port that was really taken, so it is usable after
// asking for port 0.
std::string HttpListener::Address() const { return Url{.Host = server_->Settings.Host, .Port = Port()}.Origin(); }

}  // namespace engine
