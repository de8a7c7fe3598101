/*
 * Runs listeners on ports of this machine and talks to them in three ways: with Fetch, which waits
 * for the response, with HttpCall, which goes on beside the frames, and with bare sockets that
 * send broken or unfinished requests. One test turns this round and plays the server to a client.
 * An HttpCall counts as done only after its transfer has ended and a frame of its peer has begun,
 * so tests call WaitForHttpCalls first and RunFramePoint second.
 */
#include "engine/base/FramePoints.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Http.h"
#include "engine/hosting/HttpListener.h"
#include "engine/hosting/Url.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <future>
#include <list>

namespace engine {

namespace {

// The answers show what reached the handler: the token and body come back joined, and the part of
// the path under the star comes back as the body of a 409. The handler that throws has to end as a
// 500.
std::vector<HttpRoute> Routes() {
    return {{"POST", "/echo",
             [](const HttpQuestion& asked) {
                 return HttpAnswer{200, asked.Token + asked.Body};
             }},
            {"GET", "/names/*/taken",
             [](const HttpQuestion& asked) {
                 return HttpAnswer{409, asked.Arguments[0]};
             }},
            {"GET", "/throws", [](const HttpQuestion&) -> HttpAnswer { throw std::runtime_error("broken"); }}};
}

// A client that sends what no library would.
class RawClient {
public:
    RawClient(int port, std::string_view bytes) {
        const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        EXPECT_EQ(::connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        Send(bytes);
    }
    ~RawClient() { ::close(socket_); }

    // Without MSG_NOSIGNAL, writing to a connection that the listener has closed would end the
    // whole test program by SIGPIPE. Here it only gives false.
    bool Send(std::string_view bytes) { return ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL) > 0; }
    std::string Status() {
        char line[13] = "";
        // "HTTP/1.1 400" has 12 characters, and the status starts after the first 9. MSG_WAITALL
        // gathers all 12 even if they come in pieces. Fewer mean that the connection ended without
        // an answer. The 13th byte stays zero and ends the text.
        return ::recv(socket_, line, 12, MSG_WAITALL) == 12 ? line + 9 : "closed";
    }

private:
    int socket_ = ::socket(AF_INET, SOCK_STREAM, 0);
};

}  // namespace

TEST(Urls, SecretsGoOnlyToThisMachineOrOverHttps) {
    for (const char* url : {"http://127.0.0.1:5226/api", "http://localhost", "http://[::1]:80/", "https://far.example/api"})
        EXPECT_TRUE(IsSafeForSecrets(url)) << url;
    for (const char* url : {"http://far.example", "http://127.0.0.1.far.example", "http://localhost:80@far.example",
                            "localhost", "http://localhost:99999", "http://localhost/a\r\nb", "http://[::1", "http://10.0.0.1"})
        EXPECT_FALSE(IsSafeForSecrets(url)) << url;
}

TEST(Http, ReadsABodyInTheEncodingThatItNames) {
    const HttpListener listener({}, {{"POST", "/", [](const HttpQuestion& asked) {
                                          return HttpAnswer{200, asked.Text().value_or("none")};
                                      }}});
    // Without a charset the body has to be UTF-8, so a lone EB byte gives no text, while as
    // ISO-8859-1 it is "ë". The charset may stand in quotes with another parameter after it. One
    // that looks like a path names no encoding.
    for (const auto& [type, body, text] : {std::tuple("text/plain", "Zo\xC3\xAB", "Zoë"),
                                           {"text/plain; charset=\"ISO-8859-1\"; x=y", "Zo\xEB", "Zoë"},
                                           {"text/plain", "Zo\xEB", "none"},
                                           {"text/plain; charset=../../tmp/x", "Zo", "none"}})
        EXPECT_EQ(Fetch({.Method = "POST", .Url = listener.Address(), .Body = body, .ContentType = type}).Body, text) << type;
}

TEST(Http, AnErrorStatusFailsWithItsBodyAndArgumentsArriveWhole) {
    const HttpListener listener({}, Routes());
    // The name has characters that mean something in a URL. It must be decoded exactly once and
    // after the path is split: decoding "%41" twice would give "A", and splitting later would cut
    // the name at its slash. With a bare slash, below, the path has one part too many and gets a
    // 404.
    const std::string name = "a b/c+%41?é";
    const HttpResponse taken = Fetch({.Url = listener.Address() + "/names/" + UrlEscaped(name) + "/taken"});
    EXPECT_TRUE(taken.Failed());
    EXPECT_EQ(taken.Body, name);
    EXPECT_EQ(taken.Error, "HTTP/1.1 409 Conflict");
    EXPECT_EQ(Fetch({.Url = listener.Address() + "/names/a/b/taken"}).Status, 404);
    EXPECT_THROW(HttpListener({.Port = listener.Port()}, {}), std::runtime_error);
}

TEST(Http, NoBadRequestEndsTheListener) {
    // The long patience keeps the listener from closing unfinished requests by time, so an answer
    // here comes from what was sent.
    const HttpListener listener({.LargestBody = 1000, .Patience = 60}, Routes());
    const std::string post = "POST /echo HTTP/1.1\r\nHost: x\r\n", chunked = post + "Transfer-Encoding: chunked\r\n\r\n";
    // The limit is 1000 bytes. 3e9 is 1001 in hexadecimal, so a chunked body is refused one byte
    // above it too. Huge announced lengths are refused although only 30000 bytes follow. Range
    // headers change nothing for a POST, nor does a body that merely looks like one: "Range:" and
    // 894 digits make up the 900 bytes announced.
    const std::pair<std::string, const char*> cases[] = {
        {"\x01\xff non sense\r\n\r\n", "400"},
        {post + "Content-Length: 1001\r\n\r\n" + std::string(1001, 'x'), "413"},
        {post + "Content-Length: 99999999999\r\n\r\n" + std::string(30000, 'x'), "413"},
        {chunked + "3e9\r\n" + std::string(1001, 'x') + "\r\n0\r\n\r\n", "413"},
        {chunked + "fffffff\r\n" + std::string(30000, 'x'), "413"},
        {post + "Endless: " + std::string(30000, 'x'), "431"},
        {post + "Range: bytes=900-,5-7\r\n\r\n", "200"},
        {post + "rAnge: bytes=" + std::string(8000, '1') + "-\r\n\r\n", "200"},
        {post + "Content-Length: 900\r\n\r\nRange:" + std::string(894, '1'), "200"},
        {"GET /throws HTTP/1.1\r\nHost: x\r\n\r\n", "500"},
    };
    const LogCapture log;
    // All cases go to the same listener, so an answer also shows that the request before did not
    // end it.
    for (const auto& [bytes, status] : cases)
        EXPECT_EQ(RawClient(listener.Port(), bytes).Status(), status) << bytes.substr(0, 60);

    // A list builds its clients in place. A vector would copy them as it grows, and the
    // destructors of the old ones would close sockets still in use.
    std::list<RawClient> slow;
    // These requests lack the empty line that ends the headers, so 30 connections stay open while
    // the listener has to serve others. A body of exactly 1000 bytes still passes.
    for (int count = 0; count < 30; ++count) slow.emplace_back(listener.Port(), post);
    EXPECT_EQ(Fetch({"POST", listener.Address() + "/echo", std::string(1000, 'x')}).Body.size(), 1000u);
    EXPECT_EQ(Fetch({"POST", listener.Address() + "/echo", std::string(1 << 20, 'x')}).Status, 413);
}

TEST(Http, NoBadAnswerEndsTheClient) {
    const int listening = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    auto* any = reinterpret_cast<sockaddr*>(&address);
    // Port 0 lets the system choose one, and getsockname then writes it into the address for the
    // call below.
    ASSERT_TRUE(::bind(listening, any, length) == 0 && ::listen(listening, 1) == 0 &&
                ::getsockname(listening, any, &length) == 0);

    const std::string endless = "HTTP/1.1 200 " + std::string(200'000, 'x') + "\r\n\r\n";
    for (const std::string& answer : {endless, "HTTP/1.1 100 Continue\r\n\r\n" + endless}) {
        const HttpCall call({.Url = Url{.Host = "127.0.0.1", .Port = ntohs(address.sin_port)}.Origin()});
        // Waits until the call has connected. The call is already under way at this point, since
        // constructing it starts it.
        const int socket = ::accept(listening, nullptr, nullptr);
        ::send(socket, answer.data(), answer.size(), MSG_NOSIGNAL);
        WaitForHttpCalls();
        RunFramePoint(FramePoint::Begin);
        EXPECT_TRUE(call.IsDone() && call.Response().Failed());
        ::close(socket);
    }
    ::close(listening);
}

TEST(Http, SlowAndSurplusConnectionsAreClosed) {
    const HttpListener impatient({.Patience = 0.05f}, Routes());
    EXPECT_EQ(RawClient(impatient.Port(), "GET /").Status(), "closed");
    // A letter every 5 ms never leaves a pause near the 50 ms of patience. If patience began anew
    // with each byte, all 1000 letters would go through, so it has to count for the request as a
    // whole.
    RawClient steady(impatient.Port(), "GET /");
    int letters = 0;
    while (letters < 1000 && steady.Send("x")) {
        ++letters;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    EXPECT_LT(letters, 1000);
    const HttpListener small({.Patience = 60, .MostOfOneSender = 1}, Routes());
    const RawClient first(small.Port(), "GET /");
    // The first connection takes the only place for this sender. Status 0 means that no answer
    // came at all.
    EXPECT_EQ(Fetch({.Url = small.Address()}).Status, 0);
}

TEST(Http, ACallEndsAtTheBeginningOfAFrameOfItsOwnPeer) {
    const HttpListener listener({}, Routes());
    const HttpCall call({.Method = "POST", .Url = listener.Address() + "/echo", .Body = "body", .Token = "token "});
    const HttpCall lost({.Url = "http://127.0.0.1:1"});
    WaitForHttpCalls();
    {
        // The transfers are over by now, but a frame of another peer must not finish calls that
        // this one began.
        Peer other("Bob");
        const Peer::Scope as(other);
        RunFramePoint(FramePoint::Begin);
    }
    EXPECT_FALSE(call.IsDone());
    RunFramePoint(FramePoint::Begin);
    ASSERT_TRUE(call.IsDone() && lost.IsDone());
    // The token was sent as "token " and arrives without the blank at its end.
    EXPECT_EQ(call.Response().Body, "tokenbody");
    EXPECT_TRUE(lost.Response().Failed());
    EXPECT_EQ(lost.Response().Error, "http://127.0.0.1:1 cannot be reached");
}

TEST(Http, AListenerThatEndsStillSendsTheAnswerThatItIsMaking) {
    std::promise<void> asked;
    const auto think = [&](const HttpQuestion&) {
        asked.set_value();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return HttpAnswer{};
    };
    std::optional<HttpListener> listener(std::in_place, HttpListenerSettings{}, std::vector<HttpRoute>{{"GET", "/", think}});
    // The address is copied before the thread starts, because the listener is destroyed while that
    // thread may still run.
    const HttpRequest question{.Url = listener->Address()};
    std::future<HttpResponse> answer = std::async(std::launch::async, [&] { return Fetch(question); });
    // Only once the handler is running does ending the listener put its answer at risk. Without
    // this wait the request might not even have arrived.
    asked.get_future().wait();
    listener.reset();
    EXPECT_EQ(answer.get().Status, 200);
}

TEST(Http, ADroppedCallDoesNotWaitForItsAnswer) {
    std::promise<void> asked, released;
    const auto hang = [&](const HttpQuestion&) {
        asked.set_value();
        released.get_future().wait();
        return HttpAnswer{};
    };
    const HttpListener listener({}, {{"GET", "/", hang}});
    {
        const HttpCall call({.Url = listener.Address(), .Timeout = 3600});
        asked.get_future().wait();
    }
    // The dropped call no longer counts here. If it did, this would wait for the handler that
    // hangs, for up to an hour.
    WaitForHttpCalls(3600);
    // Must come before the listener is destroyed, which waits for its running handler. The
    // promises are declared first so that they outlive it.
    released.set_value();
}

}  // namespace engine
