/*
 * Puts a running world under pressure from six misbehaving clients and checks that two honest
 * players don't suffer. Frame runs the world once and then lets each liar act inside the den,
 * where Act brings in a new client if needed, receives, sends and flushes. Errors in the log count
 * as faults, save those that begin with "RPC ". Finish comes last: it dismisses the liars, waits,
 * and compares what is left with the two players alone.
 */
#pragma once

#include "engine/input/Input.h"
#include "tests/engine/net/Meddler.h"
#include "tests/game/world/TestWorld.h"

namespace game {

// Two play over real sockets, among clients that send mutations of all that an honest one says, and one whose datagrams are
// meddled with. Who is thrown out comes again. `Frame` and `Finish` throw when something has gone wrong.
class WorldFuzzer {
public:
    // Of later rooms: each gives one honest message of the client's own.
    using Honest = std::function<Bytes(const BarePlayer&, RandomGenerator&)>;
    static inline std::vector<Honest> MoreMessages;

    int Messages = 0, Datagrams = 0, Visits = 0;

    explicit WorldFuzzer(uint32_t seed) : random_(RandomGenerator::FromIndex(seed)) {
        ann_.Do([] { Input::Current().Press(Key::W); });
    }
    // The clients live in the den, so they are destroyed there and not with the members, which
    // happens outside it.
    ~WorldFuzzer() { Dismiss(); }

    void Frame() {
        const LogCapture log;
        ann_.Do([] { Input::Current().MoveMouse({20, 0}); });
        world_.Frame();
        world_.Den.Do([&] {
            for (Liar& liar : liars_) Act(liar);
        });
        for (const LogLine& line : log.Lines())
            Expect(line.Level != LogLevel::Error || line.Text.starts_with("RPC "), line.Text);
    }

    void Finish() {
        const LogCapture log;
        Dismiss();
        ann_.Do([] { Input::Current().Release(Key::W); });
        // Long enough for the server to give up on clients that have gone silent, and for ann, who
        // has let go of the key, to stand still on both peers.
        world_.Run(LongestSilence + 1);
        const auto placeOfAnn = [] { return PlaceOf(1); };
        Expect(Distance(ann_.Do(placeOfAnn), bob_.Do(placeOfAnn)) < 0.01f, "the two can't play on");
        Expect(world_.Server.Do([] { return NetPlayer::onlinePlayers->size() == 2 && Instance::instances->size() == 1; }),
               "a liar is left, or an instance of one");
    }

private:
    enum class Kind : uint8_t {
        Stranger,  // mutates a request without a token
        Guest,     // has a token, and mutates the instance's name
        Insider,
        Stumbler,  // keeps to the forms, so it is never thrown out
        Meddled,
    };
    struct Liar {
        Kind What;
        std::unique_ptr<BarePlayer> Client;
        std::unique_ptr<Meddler> Between;
        double Since = 0;
    };

    static void Expect(bool isSo, const std::string& fault) {
        if (!isSo) throw std::runtime_error(fault);
    }
    void Dismiss() {
        world_.Den.Do([&] {
            for (Liar& liar : liars_) liar = {liar.What};
        });
    }

    void Come(Liar& liar) {
        liar = {liar.What, nullptr, nullptr, Uptime()};
        ConnectOptions address = world_.Address;
        // The meddler is given the server's port and the client the meddler's, so the datagrams of
        // both sides pass through it.
        if (liar.What == Kind::Meddled) address.Port = (liar.Between = std::make_unique<Meddler>(address.Port))->Port;
        const Bytes name =
            liar.What == Kind::Guest ? Mutated({'A', 'l', 'p', 'h', 'a'}, random_) : Bytes{'A', 'l', 'p', 'h', 'a'};
        // Each visit has its own account, from 1001 upwards, so a liar that returns can't be
        // refused because its last visit hasn't ended yet, nor collide with accounts 1 and 2.
        const Request request{TokenOf(1000 + ++Visits), {name.begin(), name.end()}};
        liar.Client =
            std::make_unique<BarePlayer>(address, liar.What == Kind::Stranger ? std::nullopt : std::optional(request));
    }

    void Act(Liar& liar) {
        constexpr double LongestVisit = 2;
        // The limit on the length of a visit also renews those who are never thrown out.
        if (!liar.Client || liar.Client->ClosedFor || Uptime() - liar.Since > LongestVisit) Come(liar);
        BarePlayer& client = *liar.Client;
        // Passed on before Receive, so that the client sees what has arrived, and again after
        // Flush, so that what it sends leaves in the same frame.
        if (liar.Between) Datagrams += liar.Between->Pass(random_);
        client.Messages.Receive();
        const bool isStranger = liar.What == Kind::Stranger;
        Expect(!isStranger || (client.Code != CustomNetAuthenticator::Admitted && client.Objects.empty()),
               "a stranger was let in");
        if (liar.What == Kind::Meddled) {
            client.Walk(Right * 0.05f);
        } else if (client.Messages.IsConnected() && (isStranger || client.Player != 0)) {
            const Bytes honest = isStranger ? Pack(Request{"a guess", "Alpha"}) : HonestMessage(client);
            const Delivery delivery = random_.NextInt(0, 2) ? Delivery::Reliable : Delivery::Unreliable;
            if (!isStranger) client.Messages.Connection()->SendPacked(WildMotion(client), delivery), ++Messages;
            if (liar.What != Kind::Stumbler)
                client.Messages.Connection()->SendPacked(Mutated(honest, random_), delivery), ++Messages;
        }
        client.Messages.Flush();
        if (liar.Between) Datagrams += liar.Between->Pass(random_);
    }

    Bytes HonestMessage(const BarePlayer& client) {
        const uint32_t object = random_.NextInt(0, 4) ? client.Player : random_.NextInt(0, 8);
        NetWriter body;
        // The choice runs from 0 to 9. Without MoreMessages, 0 is ready, 1 to 4 are chat and 5 to
        // 9 motion; with them, 1 to 7 go to MoreMessages and 8 and 9 to motion.
        const int choice = random_.NextInt(0, 10);
        if (choice == 0) return Pack(net::ReadyMessage());
        if (choice < 8 && !MoreMessages.empty())
            return MoreMessages[random_.NextInt(0, static_cast<int>(MoreMessages.size()))](client, random_);
        if (choice < 5) {
            body.Write(std::string(" héllo\n<color=red> ") + std::string(random_.NextInt(0, 300), '!'));
            return Pack(client.CommandFor(object, 1, FunctionHash("NetPlayer", "CmdSend"), body.View()));
        }
        net::WriteSample(body, {object, client.Messages.ServerTime(), {client.Position}, client.Epoch});
        return Pack(net::MotionMessage{{body.View()}});
    }

    // Most mutations end at the reader. These samples are well formed, so they reach the rules of motion and the physics.
    Bytes WildMotion(const BarePlayer& client) {
        // The odd power keeps the sign and makes large values rare: of a reach of 20, a draw of
        // 0.5 leaves about 0.00001, one of 0.9 about 2.2, and 1 the whole 20.
        const auto wild = [&](float most) { return std::pow(random_.NextFloat() * 2 - 1, 21.0f) * most; };
        NetWriter body;
        for (int count = random_.NextInt(1, 6); count > 0; --count) {
            const float reach = random_.NextInt(0, 4) ? 20 : 2e6f;
            const net::Pose pose{client.Position + Vec3(wild(reach), wild(reach), wild(reach)),
                                 FromEuler({wild(360), wild(360), wild(360)})};
            const auto epoch = static_cast<uint8_t>((client.Epoch + random_.NextInt(0, 2)) % net::Epochs);
            net::WriteSample(body,
                             {client.Player, client.Messages.ServerTime() + wild(1), pose, epoch, !random_.NextInt(0, 4)});
        }
        return Pack(net::MotionMessage{{body.View()}});
    }

    RandomGenerator random_;
    // The order of members matters: ann_ and bob_ join world_ while they are initialized, so it
    // must be declared before them.
    TestWorld world_{TestNetwork::Over::Sockets};
    TestPeer &ann_ = world_.Join(1), &bob_ = world_.Join(2);
    std::array<Liar, 6> liars_{
        {{Kind::Stranger}, {Kind::Guest}, {Kind::Insider}, {Kind::Insider}, {Kind::Stumbler}, {Kind::Meddled}}};
};

}  // namespace game
