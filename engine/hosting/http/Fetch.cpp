#include "engine/hosting/http/Fetch.h"

#include "engine/hosting/Url.h"

#include <curl/curl.h>
#include <fcntl.h>
#include <fmt/core.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <csignal>

namespace engine {

namespace {

constexpr size_t LargestAnswer = 16 << 20, LargestHeaders = 64 << 10;

// What the library tells of a request on its way.
struct Exchange {
    using Time = std::chrono::steady_clock;

    Breaker& Stop;
    const std::chrono::duration<float> Patience;
    std::string Body, StatusLine;
    size_t HeaderBytes = 0;
    curl_off_t BytesMoved = 0;
    Time::time_point LastMove = Time::now();

    // An answer can have several status lines: "100 Continue" comes before the one that counts.
    static size_t TakeHeader(const char* bytes, size_t, size_t count, void* exchange) {
        Exchange& self = *static_cast<Exchange*>(exchange);
        const std::string_view line(bytes, count);
        if (line.starts_with("HTTP/")) self.StatusLine = line.substr(0, line.find_last_not_of("\r\n ") + 1);
        return (self.HeaderBytes += count) <= LargestHeaders ? count : 0;
    }
    static size_t TakeBody(const char* bytes, size_t, size_t count, void* exchange) {
        std::string& body = static_cast<Exchange*>(exchange)->Body;
        return body.append(bytes, count).size() <= LargestAnswer ? count : 0;
    }
    // Called at least once a second. Anything but 0 ends the request.
    static int Watch(void* exchange, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
        Exchange& self = *static_cast<Exchange*>(exchange);
        if (std::exchange(self.BytesMoved, received + sent) != received + sent) self.LastMove = Time::now();
        return self.Stop.IsBroken() || Time::now() - self.LastMove > self.Patience;
    }
    static int Prepare(void* exchange, curl_socket_t socket, curlsocktype) {
        ::fcntl(socket, F_SETFD, FD_CLOEXEC);  // a server that the game starts would hold the connection open
        static_cast<Exchange*>(exchange)->Stop.Watch(socket);
        return CURL_SOCKOPT_OK;
    }
};

std::string_view ReasonOf(CURLcode error) {
    switch (error) {
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_CONNECT:
        case CURLE_OPERATION_TIMEDOUT:  // only connecting has a limit of the library's
            return "cannot be reached";
        case CURLE_WRITE_ERROR:
        case CURLE_OUT_OF_MEMORY:  // so it calls a header line that is too long
            return "sends too much";
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CACERT_BADFILE:
            return "cannot be trusted";
        default:
            return "does not answer";
    }
}

// An empty value keeps the library from sending a header of its own.
void AddHeader(curl_slist*& headers, std::string_view name, std::string_view value) {
    if (value.find_first_of("\r\n") != std::string_view::npos) return;  // it could bring a second header
    headers = curl_slist_append(headers, fmt::format("{}: {}", name, value).c_str());
}

curl_slist* HeadersOf(const HttpRequest& request) {
    curl_slist* headers = nullptr;
    AddHeader(headers, "Expect", "");
    AddHeader(headers, "Content-Type", request.Body.empty() ? "" : request.ContentType);
    if (!request.Token.empty()) AddHeader(headers, "Authorization", "Bearer " + request.Token);
    return headers;
}

void Describe(CURL* call, const HttpRequest& request, const Url& url) {
    curl_easy_setopt(call, CURLOPT_URL, url.Origin().c_str());
    curl_easy_setopt(call, CURLOPT_REQUEST_TARGET, url.Path.c_str());  // as it stands: with "/../", too
    curl_easy_setopt(call, CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    if (request.Method == "HEAD") curl_easy_setopt(call, CURLOPT_NOBODY, 1L);
    if (!request.Body.empty() || request.Method.starts_with('P')) {  // POST, PUT and PATCH name the length of an empty one, too
        curl_easy_setopt(call, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.Body.size()));
        curl_easy_setopt(call, CURLOPT_POSTFIELDS, request.Body.c_str());
    }
    curl_easy_setopt(call, CURLOPT_CUSTOMREQUEST, request.Method.c_str());
}

void Accompany(CURL* call, Exchange& exchange) {
    curl_easy_setopt(call, CURLOPT_HEADERFUNCTION, Exchange::TakeHeader);
    curl_easy_setopt(call, CURLOPT_HEADERDATA, &exchange);
    curl_easy_setopt(call, CURLOPT_WRITEFUNCTION, Exchange::TakeBody);
    curl_easy_setopt(call, CURLOPT_WRITEDATA, &exchange);
    curl_easy_setopt(call, CURLOPT_XFERINFOFUNCTION, Exchange::Watch);
    curl_easy_setopt(call, CURLOPT_XFERINFODATA, &exchange);
    curl_easy_setopt(call, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(call, CURLOPT_SOCKOPTFUNCTION, Exchange::Prepare);
    curl_easy_setopt(call, CURLOPT_SOCKOPTDATA, &exchange);
    curl_easy_setopt(call, CURLOPT_CONNECTTIMEOUT_MS, std::max(1L, std::lround(exchange.Patience.count() * 1000)));
    curl_easy_setopt(call, CURLOPT_NOSIGNAL, 1L);  // its signals are for programs of one thread
    curl_easy_setopt(call, CURLOPT_PROXY, "");     // servers of this machine are not reached by one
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

bool Breaker::IsBroken() const {
    const std::lock_guard lock(mutex_);
    return isBroken_;
}

HttpResponse Fetch(const HttpRequest& request, Breaker& breaker) {
    // Encrypted connections write to closed ones in a way that would end the process.
    [[maybe_unused]] static const auto before = std::signal(SIGPIPE, SIG_IGN);
    [[maybe_unused]] static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);

    const std::optional<Url> url = Url::Parse(request.Url);
    if (!url) return {.Error = fmt::format("\"{}\" is no http or https address", request.Url)};
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> call(curl_easy_init(), curl_easy_cleanup);
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(HeadersOf(request), curl_slist_free_all);
    Exchange exchange{breaker, std::chrono::duration<float>(request.Timeout)};
    Describe(call.get(), request, *url);
    curl_easy_setopt(call.get(), CURLOPT_HTTPHEADER, headers.get());
    Accompany(call.get(), exchange);

    const CURLcode result = curl_easy_perform(call.get());
    breaker.Watch(-1);
    if (result != CURLE_OK) return {.Error = fmt::format("{} {}", url->Origin(), ReasonOf(result))};
    long status = 0;
    curl_easy_getinfo(call.get(), CURLINFO_RESPONSE_CODE, &status);
    HttpResponse response{static_cast<int>(status), std::move(exchange.Body)};
    if (response.Failed()) response.Error = std::move(exchange.StatusLine);
    return response;
}

HttpResponse Fetch(const HttpRequest& request) {
    Breaker unused;
    return Fetch(request, unused);
}

}  // namespace engine
