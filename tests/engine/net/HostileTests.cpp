/*
 * Lets a badly behaved client loose on a running server and checks that it alone pays for it,
 * while a merely unlucky client is spared. The Hostile tests script Eve, a bare client living in
 * the peer den, beside the ordinary players Ann and Dan: Come connects her, and Play advances the
 * game and her connection together. She acts inside den.Do, and the outcome is read inside
 * server.Do or from her own connection. The Encryption and Connections tests leave the game out
 * and drive Tls, MessageServer and MessageClient by hand, calling Receive and Flush on both ends
 * in turn.
 */
#include "engine/base/Uptime.h"
#include "engine/net/transport/Tls.h"
#include "engine/net/transport/Transport.h"
#include "tests/engine/net/Fuzzer.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Eve writes her calls by hand, so she names a method by the hash of its class and its name.
constexpr int32_t Say = FunctionHash("Test.Pawn", "CmdSay"), Aim = FunctionHash("Test.Pawn", "CmdAim");

// Ann plays in one room and Dan in another. Eve comes to Ann's.
struct Hostile : testing::Test, TestGame {
    // These initialisers run in order, so the server is up before Ann and Dan join. The peer den
    // is added without joining, because Come opens Eve's connection in it later.
    TestPeer &server = Serve(), &ann = Join("Ann"), &dan = Join("Dan", "Beta"), &den = Add("Eve");
    std::optional<BareClient> eve;
    LogCapture log;

    // Eve is created inside den, so she is destroyed there too. This body runs before the members
    // and the TestGame base go, while den can still be entered.
    ~Hostile() override {
        den.Do([&] { eve.reset(); });
    }
    // Replaces a former Eve with a fresh connection, so a test may call this again after she was
    // closed. With knocks false she connects but does not ask to be admitted. The 0.25 s at the
    // end are 15 frames for the connection to open.
    void Come(bool knocks = true) {
        den.Do([&] {
            eve.emplace();
            if (knocks) Introduce(*eve, {Password, "Eve", "Alpha"});
            eve->Messages.Connect(Address);
        });
        Play(0.25f);
    }
    // Runs 60 frames for a second, so 0.1 s makes 6. The game's frame goes first, then Eve reads,
    // acts and flushes, so that what eachFrame sends leaves within the same frame. eachFrame
    // already runs inside den and needs no Do of its own.
    void Play(
        float seconds, const std::function<void()>& eachFrame = [] {}) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) {
            Frame();
            den.Do([&] { eve->Messages.Receive(), eachFrame(), eve->Messages.Flush(); });
        }
    }
    uint32_t IdOf(std::string_view name) {
        return server.Do([&] { return ThePawn(name).NetId(); });
    }
    // Takes the server's view, relative to the origin of the pawn's room, so a pawn standing on
    // that origin gives Zero wherever the room lies.
    Vec3 PlaceOf(std::string_view name) {
        return server.Do([&] { return ThePawn(name).Owner().Position() - ThePawn(name).Place()->Origin(); });
    }
};

TEST_F(Hostile, ALieClosesOnlyTheLiarsConnection) {
    const auto repeat = [&](int times, const std::string& text) {
        for (int i = 0; i < times; ++i) eve->Command(eve->Player, 0, Say, text);
    };
    // Pairs a part of the expected closing reason with the act that provokes it. The last two go
    // just past a limit: 520 calls where 500 are too many, and 3 texts of 18,000 characters,
    // 54,000 in all, against 50 KB.
    const std::pair<std::string, std::function<void()>> lies[] = {
        {"has no handler", [&] { eve->Messages.Send(net::DestroyMessage{1}); }},
        {"has no method", [&] { eve->Command(eve->Player, 0, 1234); }},
        {"the wrong way", [&] { eve->Command(eve->Player, 0, FunctionHash("Test.Pawn", "RpcWave")); }},
        {"ends too early", [&] { eve->Command(eve->Player, 0, Say, uint16_t{500}); }},
        {"longer than its fields", [&] { eve->Command(eve->Player, 0, Say, std::string("a"), 1); }},
        {"not finite", [&] { eve->Command(eve->Player, 0, Aim, 0, NAN, 0); }},
        {"longer than its message", [&] { eve->Command(eve->Player, 0, Aim, 0, 1.0f, INT32_MAX); }},
        {"knocks twice",
         [&] {
             // Come has already knocked as Eve on this connection, so this knock is the second
             // one.
             eve->Messages.Send(Knock{Password, "Ann", "Alpha"});
         }},
        {"500 messages", [&] { repeat(520, ""); }},
        {"50 KB", [&] { repeat(3, std::string(18000, 'a')); }},
    };
    for (const auto& [reason, lie] : lies) {
        // A fresh connection for every lie, since the one before has been closed and must not
        // colour the next result.
        Come();
        den.Do(lie);
        Play(0.1f);
        // The fallback text contains none of the reasons, so a connection that stays open fails
        // here and says so.
        EXPECT_THAT(eve->ClosedFor.value_or("it is open"), HasSubstr(reason));
        // Ann and Dan are still there, and the liar no longer counts as a guest.
        EXPECT_EQ(server.Do([] { return Manager().Guests; }), 2);
    }
    // Left by the third lie, which calls on the server a method meant for clients.
    EXPECT_TRUE(log.Contains("RPC RpcWave called on server."));
}

TEST_F(Hostile, AnHonestClientSurvivesWhatPilesUpDuringTheServersLongFrame) {
    Come();
    // For 240 frames, or 4 s, the clients run while the server stands still. Eve sends 5 calls a
    // frame, 1200 in all and far more than the 500 that closed a liar, but at a steady 300 a
    // second. She also walks 10 units a second, 40 in all.
    for (int frame = 0; frame < 240; ++frame) {
        ann.Frame(), dan.Frame(), den.Frame();
        den.Do([&] {
            for (int i = 0; i < 5; ++i) eve->Command(eve->Player, 0, Say, std::string("a"));
            eve->Walk(Right * (10.0f / 60));
            eve->Messages.Flush();
        });
    }
    // The server now makes up for the 4 s in a single frame and meets the whole pile at once. It
    // has to judge the pile by the time it took to gather, or Eve would be closed or put back.
    server.Frame(4);
    Play(1.5f);
    EXPECT_FALSE(eve->ClosedFor);
    EXPECT_EQ(eve->TimesPutBack, 0);
    EXPECT_NEAR(PlaceOf("Eve").x, 40, 0.6f);
}

TEST_F(Hostile, AStrangerCanNeitherActNorStay) {
    Come(/*knocks=*/false);
    // Ready is a message for admitted clients, and Eve has not even knocked.
    den.Do([&] { eve->Messages.Send(net::ReadyMessage()); });
    Play(0.1f);
    EXPECT_THAT(eve->ClosedFor.value_or(""), HasSubstr("before it is admitted"));
    Come(/*knocks=*/false);
    // Together with the 0.25 s inside Come this makes 9.75 s, just short of the 10 s allowed. The
    // next half second brings it to 10.25 s.
    Play(9.5f);
    EXPECT_FALSE(eve->ClosedFor);
    Play(0.5f);
    EXPECT_THAT(eve->ClosedFor.value_or(""), HasSubstr("not admitted within 10 s"));
}

TEST_F(Hostile, NobodyActsForOthersOrNamesWhatLiesElsewhere) {
    Come();
    const uint32_t annsId = IdOf("Ann"), dansId = IdOf("Dan");
    den.Do([&] {
        // The forgeries go first. That the aims behind them still reach the diary shows that they
        // were ignored without closing the connection.
        eve->Command(annsId, 0, Say, std::string("forged"));
        eve->Claim(annsId, Right);
        // Ann is in Eve's room and is found. Dan is in another one, so his valid id must give the
        // same answer as no pawn at all, or Eve could learn who plays elsewhere.
        for (const uint32_t id : {annsId, dansId}) eve->Command(eve->Player, 0, Aim, id, uint8_t{0}, 0.0f, 0);
        eve->Command(eve->Player, 0, Aim, annsId, uint8_t{1}, 0.0f, 0);  // her purse is no pawn
    });
    Play(0.5f);
    // One line for each of the three aims, in the order sent, and none for the forged text.
    EXPECT_THAT(server.Do([] { return *diary; }), ElementsAre("Eve aims at Ann", "Eve aims at nobody", "Eve aims at nobody"));
    EXPECT_EQ(PlaceOf("Ann"), Zero);
    EXPECT_FALSE(eve->Objects.contains(dansId));
    EXPECT_EQ(eve->SamplesHeard, 0);  // all are at rest
}

TEST_F(Hostile, NobodyRunsFasterThanAllowed) {
    Come();
    // 11.5 units a second is just within what is allowed, so 3 s of it must pass without a
    // correction.
    Play(3, [&] { eve->Walk(Right * (11.5f / 60)); });
    EXPECT_EQ(eve->TimesPutBack, 0);
    const float start = eve->Position.x;
    // At 40 units a second she asks for 200 units in 5 s. The bound is 5 s at 12 units a second
    // plus 1 to spare, which makes 61.
    Play(5, [&] { eve->Walk(Right * (40.0f / 60)); });
    EXPECT_GT(eve->TimesPutBack, 0);
    EXPECT_LT(PlaceOf("Eve").x - start, 5 * 12 + 1);
}

TEST_F(Hostile, TheTimeInASeatBuysNoDistance) {
    // Stands for getting in and out of a seat: while her NetworkTransform is off on the server,
    // the motion she reports does not count.
    const auto switchMotion = [](bool on) { ThePawn("Eve").Owner().Get<NetworkTransform>()->SetEnabled(on); };
    Come();
    server.Do([&] {
        switchMotion(false);
        // The server lets her out when her Answer arrives, so the test decides the moment by
        // sending one.
        NetworkServer::Messages().Handle<Answer>(nullptr, [&](auto&, auto&) { switchMotion(true); });
    });
    // Longer than the 5 s that she will claim, so the claimed walk falls wholly into her time in
    // the seat.
    Play(6);
    den.Do([&] {  // she gets out, and says that she has been walking all the while
        // Sent ahead of the samples, so that the motion is on again when they are judged.
        eve->Messages.Send(Answer());
        NetWriter samples;
        // Five samples dated from 4 s ago up to now, at 11, 22, 33, 44 and 55 units. Their pace of
        // 11 units a second would be allowed, so only the time in the seat can give them away.
        for (int second = 1; second <= 5; ++second)
            net::WriteSample(samples, {eve->Player, eve->Messages.ServerTime() - 5 + second, {Right * (11.0f * second)}});
        eve->Messages.Send(net::MotionMessage{{samples.View()}});
    });
    Play(2);
    // Less than 12 means that she gained about a second's walk at most, not the 55 units claimed.
    EXPECT_LT(PlaceOf("Eve").x, 12);
}

TEST_F(Hostile, AHandlerThatThrowsClosesItsConnection) {
    Come();
    server.Do(
        [] { NetworkServer::Messages().Handle<Answer>(nullptr, [](auto&, auto&) { throw std::runtime_error("a secret"); }); });
    den.Do([&] { eve->Messages.Send(Answer()); });
    Play(0.1f);
    // The comparison is exact, so the client is told nothing of the exception's own text, which
    // goes to the log alone.
    EXPECT_EQ(eve->ClosedFor, "a message could not be handled");
    EXPECT_TRUE(log.Contains("a secret"));
}

TEST(Encryption, WhatWasChangedOrRepeatedOnTheWayIsNotTaken) {
    net::Tls client, server(net::ServerContext(ServerKey::Random().Secret));
    Bytes read;
    // Each round carries the client's output to the server and the answer back, and two rounds
    // finish the handshake. The && keeps this order, as the server has nothing to answer before it
    // has read.
    for (int round = 0; round < 2; ++round)
        ASSERT_TRUE(server.Read(client.TakeOutput(), read) && client.Read(server.TakeOutput(), read));

    const Bytes secret(16, 's'), first = client.Seal(secret), second = client.Seal(secret);
    EXPECT_TRUE(std::ranges::search(first, secret).empty());
    // Flips one bit in every byte in turn, so no part of a sealed datagram may be left
    // unprotected, whether header, content or tag.
    for (size_t at = 0; at < first.size(); ++at) {
        Bytes changed = first;
        changed[at] ^= 2;
        EXPECT_FALSE(server.Unseal(changed));
    }
    EXPECT_FALSE(client.Unseal(first));  // thrown back at its sender
    // Datagrams may overtake each other, so the second is taken before the first. That the first
    // still opens also shows that its refused copies have not used it up.
    for (const Bytes& datagram : {second, first}) EXPECT_EQ(server.Unseal(datagram), secret);
    // Either one is good only once, whichever came first.
    for (const Bytes& datagram : {second, first}) EXPECT_FALSE(server.Unseal(datagram));

    client.Write(secret);
    Bytes stream = client.TakeOutput();
    // One changed bit at the end must fail the whole read, and nothing of the text may be handed
    // out before the check.
    stream.back() ^= 1;
    EXPECT_FALSE(server.Read(stream, read));
    EXPECT_TRUE(read.empty());
}

TEST(Connections, CarryLongMessagesWithoutObjects) {
    MessageServer server;
    MessageClient client;
    // Far more than one datagram holds, so the message has to be split and put together again.
    const Bytes large(300'000, 7);
    Bytes arrived;
    server.OnOpened.Add([&](NetworkConnection& guest) { guest.Send(net::SpawnMessage{{large}}); });
    client.Handle<net::SpawnMessage>(
        nullptr, [&](const auto& message) { arrived.assign(message.Records.View.begin(), message.Records.View.end()); });
    // The server is given no port and picks one, so Listen has to succeed before Port is asked.
    // TakesAnyKey is needed because the random key is not known to the client.
    ASSERT_TRUE(server.Listen({.Key = ServerKey::Random()}) && client.Connect({.Port = server.Port(), .TakesAnyKey = true}));
    // Ends as soon as the message has arrived. The limit on the turns only keeps a failure from
    // looping for ever.
    for (int turn = 0; turn < 1'000'000 && arrived.empty(); ++turn)
        server.Receive(), server.Flush(), client.Receive(), client.Flush();
    EXPECT_TRUE(arrived == large);

    const LogCapture log;
    // The first server still holds this port, so a second one has to report failure and log it.
    EXPECT_FALSE(MessageServer().Listen({.Port = server.Port(), .Key = ServerKey::Random()}));
    EXPECT_TRUE(log.Contains("Cannot serve"));
}

TEST(Connections, HaveLimitsOfTheirOwn) {
    const Loopback loopback;
    MessageServer server;
    MessageClient hasty, patient;
    server.Listen({.Key = ServerKey::Random()});
    // The two differ in one setting each: hasty gives up after 3 s of silence, while patient keeps
    // the default for that and only pings less often.
    hasty.Connect({.Port = server.Port(), .TakesAnyKey = true, .LongestSilence = 3});
    patient.Connect({.Port = server.Port(), .TakesAnyKey = true, .PingInterval = 4});
    // Moves the uptime by hand, 60 steps to a second. With serverAnswers false the server neither
    // reads nor sends, and to the clients it looks dead.
    const auto run = [&](double seconds, bool serverAnswers) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) {
            AdvanceUptime(1 / 60.0);
            if (serverAnswers) server.Receive(), server.Flush();
            for (MessageClient* client : {&hasty, &patient}) client->Receive(), client->Flush();
        }
    };
    run(0.2, true);

    // A server that is trusted may send more, and longer messages.
    const LogCapture log;
    size_t longest = 0;
    server.Handle<net::SpawnMessage>(
        nullptr, [&](NetworkConnection&, const auto& message) { longest = std::max(longest, message.Records.View.size()); },
        MessageServer::From::Anybody);
    server.Handle<net::DestroyMessage>(
        nullptr,
        [&](NetworkConnection& guest, const auto&) {
            // Raises the limits for this one guest. The test uses a DestroyMessage as the cue, and
            // waits a few frames before it sends the 400,000 bytes that need the new limits.
            server.SetLimits(guest, {.BytesPerSecond = 2'000'000, .MessagesPerSecond = 5000, .LongestMessage = 1'000'000});
        },
        MessageServer::From::Anybody);
    hasty.Send(net::DestroyMessage{1});
    run(0.1, true);
    hasty.Send(net::SpawnMessage{{Bytes(400'000, 7)}});
    run(0.2, true);
    EXPECT_TRUE(longest == 400'000 && hasty.IsConnected());

    // The silence adds up over the runs: hasty still holds at 2.9 s and is gone at 3.1 s, patient
    // holds at 9.6 s and is gone at 10.1 s.
    run(2.9, false);
    EXPECT_TRUE(hasty.IsConnected());
    run(0.2, false);
    EXPECT_FALSE(hasty.IsConnected());
    run(6.5, false);
    EXPECT_TRUE(patient.IsConnected());
    run(0.5, false);
    EXPECT_FALSE(patient.IsConnected());
}

// Neither with calls that it never completes, nor with connections that never ask to be admitted, nor with those that do.
TEST(Connections, OneAddressCannotTakeEveryPlace) {
    const LogCapture log;
    MessageServer server;
    std::list<MessageClient> clients;
    // Starts the server with a new key, then replaces the clients by count new ones, which call it
    // at once from the same address.
    const auto flood = [&](int count, int mostOfOneAddress) {
        server.Listen({.Key = ServerKey::Random(), .MostOfOneAddress = mostOfOneAddress});
        clients.clear();
        for (MessageClient& client : clients = std::list<MessageClient>(count))
            client.Connect({.Port = server.Port(), .TakesAnyKey = true}), client.Flush();
    };
    const auto run = [&](int rounds) {
        for (; rounds > 0; --rounds) {
            server.Receive(), server.Flush();
            for (MessageClient& client : clients) client.Receive(), client.Flush();
        }
    };
    // A cap of 1000 is out of reach here, so the limit on strangers is the one that counts.
    flood(net::MostStrangersPerAddress + 5, 1000);
    server.Receive(), server.Flush(), server.Stop();  // while it stays, it answers more of them as soon as it has refused some
    run(1);
    // The server has stopped after a single turn, so a client that received anything was answered
    // in that turn.
    EXPECT_LE(std::ranges::count_if(clients, [](const MessageClient& client) { return client.Traffic().Received > 0; }),
              net::MostStrangersPerAddress);

    const Loopback loopback;
    flood(net::MostStrangersPerAddress + 5, 1000);
    run(3);
    // These connections are complete but never admitted. They still count as strangers, and the 5
    // extra ones stay outside.
    EXPECT_EQ(std::ranges::count_if(clients, &MessageClient::IsConnected), net::MostStrangersPerAddress);

    // From here on a client is admitted as soon as it opens and is no stranger any more, so the
    // cap given to flood decides: 30 of 35 get in.
    server.OnOpened.Add([&](NetworkConnection& client) { server.Admit(client); });
    std::string reason;
    flood(35, 30);
    // The last client to call is one of the 5 too many, so it is the one to hear the reason.
    clients.back().OnClosed.Add([&](NetworkConnection& client) { reason = client.CloseReason().value_or(""); });
    run(3);
    EXPECT_EQ(std::ranges::count_if(clients, &MessageClient::IsConnected), 30);
    EXPECT_THAT(reason, HasSubstr("no more connections"));
    // Only this one Connect is made under another address. It must succeed although the first
    // address has used up its 30 places.
    const std::string former = std::exchange(Loopback::OwnAddress(), "10.0.0.2");
    clients.emplace_back().Connect({.Port = server.Port(), .TakesAnyKey = true});
    Loopback::OwnAddress() = former;
    run(3);
    EXPECT_TRUE(clients.back().IsConnected());
}

// Their router has passed on nothing for some seconds.
TEST(Connections, FriendsInOneHomeMayCatchUpTogether) {
    const Loopback loopback;
    const LogCapture log;
    MessageServer server;
    server.Handle<net::DestroyMessage>(
        nullptr, [](auto&, const auto&) {}, MessageServer::From::Anybody);
    server.Listen({.Key = ServerKey::Random(), .MostOfOneAddress = 8});
    std::list<MessageClient> friends(7);
    const auto run = [&] {
        for (int round = 0; round < 3; ++round) {
            server.Receive(), server.Flush();
            for (MessageClient& client : friends) client.Receive(), client.Flush();
        }
    };
    for (MessageClient& client : friends) client.Connect({.Port = server.Port(), .TakesAnyKey = true});
    run();
    // 7 friends with 150 messages each make 1050 at once from one address. That is more than one
    // connection may send, but each friend stays well below that on its own.
    for (MessageClient& client : friends) {
        for (int i = 0; i < 150; ++i) client.Send(net::DestroyMessage{1});
    }
    run();
    EXPECT_EQ(std::ranges::count_if(friends, &MessageClient::IsConnected), 7);
}

// A short question may have a long answer.
TEST(Connections, WhoAsksForTooMuchIsClosedAtOnce) {
    const Loopback loopback;
    const LogCapture log;
    MessageServer server;
    MessageClient greedy, modest;
    int answers = 0;
    server.Handle<net::DestroyMessage>(
        nullptr,
        [&](NetworkConnection& client, const auto&) {
            // Counts only the questions met while the connection was open, as the rest of a batch
            // may still be handled after it was closed.
            answers += client.IsOpen();
            client.Send(net::SpawnMessage{{Bytes(500'000)}});
        },
        MessageServer::From::Anybody);
    server.Listen({.Key = ServerKey::Random()});
    std::string reason;
    greedy.OnClosed.Add([&](NetworkConnection& connection) { reason = connection.CloseReason().value_or(""); });
    for (MessageClient* client : {&greedy, &modest}) {
        client->Handle<net::SpawnMessage>(nullptr, [](const auto&) {});
        client->Connect({.Port = server.Port(), .TakesAnyKey = true});
    }
    const auto run = [&] {
        for (int frame = 0; frame < 5; ++frame) {
            AdvanceUptime(1 / 60.0);
            server.Receive(), server.Flush();
            for (MessageClient* client : {&greedy, &modest}) client->Receive(), client->Flush();
        }
    };
    run();
    // 400 questions stay below the limit on messages, but their answers would come to 200 MB.
    // Fewer than 40 answers, or 20 MB, may be made before the connection is closed.
    for (int i = 0; i < 400; ++i) greedy.Send(net::DestroyMessage{1});
    run();
    EXPECT_LT(answers, 40);
    EXPECT_THAT(reason, HasSubstr("more than it can be told"));
    EXPECT_TRUE(modest.IsConnected());
}

TEST(Fuzzing, TheOthersPlayOn) {
    Fuzzer fuzzer(1);
    for (int frame = 0; frame < 150; ++frame) fuzzer.Frame();
    fuzzer.Finish();
    // Guards against a run that passes because hardly anything was sent.
    EXPECT_GT(fuzzer.Messages, 50);
}

}  // namespace
}  // namespace engine
