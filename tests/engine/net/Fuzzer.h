/*
 * Runs a game of three honest guests among six troublesome clients, to see that the server
 * withstands them. Each Frame moves the game on and then lets every liar act once: connect anew if
 * needed, receive, send at most one message of its own choice and flush. Finish sends the liars
 * away and checks that the guests can still play. One seed drives the random choices made here.
 */
#pragma once

#include "tests/engine/net/Meddler.h"
#include "tests/engine/net/TestGame.h"

namespace engine {
namespace {

// Ann and Bob play over real sockets, among clients that send mutations of all that an honest one says. One that is thrown out
// comes again. `Frame` and `Finish` throw when something has gone wrong.
class Fuzzer {
public:
    int Messages = 0, Datagrams = 0, Visits = 0;

    // The liars get no client yet: Act sees that and lets them come in the first frame. Dan is the
    // third guest that Finish counts beside Ann and Bob.
    explicit Fuzzer(uint32_t seed) : random_(RandomGenerator::FromIndex(seed)) {
        game_.Join("Dan", "Beta");
        for (const Kind kind : {Kind::Stranger, Kind::Insider, Kind::Insider, Kind::Insider, Kind::Meddled, Kind::Meddled})
            liars_.push_back({kind});
    }
    // Ends the clients inside den_, the peer they run in, while game_ still exists.
    ~Fuzzer() { Dismiss(); }

    void Frame() {
        const LogCapture log;
        ann_.Do([&] {
            ThePawn("Ann").Owner().SetPosition(NetworkClient::Place()->Origin() + Right * std::sin(++frames_ / 60.0f));
        });
        game_.Frame();
        den_.Do([&] {
            for (Liar& liar : liars_) Act(liar);
        });
        for (TestPeer* peer : {&server_, &ann_, &bob_}) peer->Do([] { diary->clear(); });
        // A mangled call may log an error that starts with RPC. Any other error ends the run.
        for (const LogLine& line : log.Lines())
            Expect(line.Level != LogLevel::Error || line.Text.starts_with("RPC "), line.Text);
    }

    void Finish() {
        const LogCapture log;
        Dismiss();
        ann_.Do([] { ThePawn("Ann").Send<&Pawn::CmdSay>("still here"); });
        // One second more than LongestSilence gives the server time to drop those who have gone
        // quiet, before the guests are counted.
        game_.Run(LongestSilence + 1);
        Expect(bob_.Do([] { return std::ranges::count(*diary, "Ann said still here"); }) == 1, "Ann and Bob can't play on");
        const auto placeOfAnn = [] { return ThePawn("Ann").Owner().Position(); };
        Expect(Distance(ann_.Do(placeOfAnn), bob_.Do(placeOfAnn)) < 0.01f, "somebody has moved Ann");
        Expect(server_.Do([] { return Manager().Guests == 3 && Stage::Current().FindAll<Pawn>().size() == 3; }),
               "a liar is left");
    }

private:
    // A Stranger never introduces itself with the password, an Insider does and lies afterwards,
    // and a Meddled one is honest but talks through a Meddler.
    enum class Kind : uint8_t { Stranger, Insider, Meddled };
    struct Liar {
        Kind What;
        std::unique_ptr<BareClient> Client;
        std::unique_ptr<Meddler> Between;
        double Since = 0;
    };

    static void Expect(bool isSo, const std::string& fault) {
        if (!isSo) throw std::runtime_error(fault);
    }
    void Dismiss() {
        den_.Do([&] { liars_.clear(); });
    }

    void Come(Liar& liar) {
        ++Visits;
        liar = {liar.What, std::make_unique<BareClient>(), nullptr, Uptime()};
        if (liar.What == Kind::Stranger) liar.Client->Messages.Handle<Answer>(nullptr, [](const Answer&) {});
        else Introduce(*liar.Client, {Password, "Liar", "Alpha"});
        ConnectOptions address = game_.Address;
        // The Meddler is given the server's port, and the client connects to the Meddler's own
        // port instead.
        if (liar.What == Kind::Meddled) address.Port = (liar.Between = std::make_unique<Meddler>(address.Port))->Port;
        liar.Client->Messages.Connect(address);
    }

    void Act(Liar& liar) {
        constexpr double LongestVisit = 2;
        if (!liar.Client || liar.Client->ClosedFor || Uptime() - liar.Since > LongestVisit) Come(liar);
        BareClient& client = *liar.Client;
        // Done here and again after Flush, so that datagrams get through before the client reads
        // and after it has sent.
        if (liar.Between) Datagrams += liar.Between->Pass(random_);
        client.Messages.Receive();
        Expect(liar.What != Kind::Stranger || client.Objects.empty(), "a stranger was let in");
        if (liar.What == Kind::Meddled) client.Walk(Right * 0.05f);
        if (client.Messages.IsConnected() && (liar.What == Kind::Stranger || client.Player != 0)) {
            const Bytes honest = HonestMessage(client);
            const bool lies = liar.What != Kind::Meddled;
            const Delivery delivery = random_.NextInt(0, 2) ? Delivery::Reliable : Delivery::Unreliable;
            client.Messages.Connection()->SendPacked(lies ? Mutated(honest, random_) : honest, delivery);
            Messages += lies;
        }
        client.Messages.Flush();
        if (liar.Between) Datagrams += liar.Between->Pass(random_);
    }

    Bytes HonestMessage(const BareClient& client) {
        const uint32_t object = random_.NextInt(0, 4) ? client.Player : random_.NextInt(0, 8);
        NetWriter body;
        // Reads the body when it is called, so the arguments must be written first.
        const auto command = [&](std::string_view method) {
            return Pack(client.CommandFor(object, 0, FunctionHash("Test.Pawn", method), body.View()));
        };
        // Only a client without a player can draw 0, the knock, as the others start from 1.
        switch (random_.NextInt(client.Player != 0 ? 1 : 0, 10)) {
            case 0:
                return Pack(Knock{"a guess", "Eve", "Alpha"});
            case 1:
                return Pack(net::ReadyMessage());
            case 2:
            case 3:
                body.Write(std::string("héllo"));
                return command("CmdSay");
            case 4:
            case 5:
            case 6:
                // The types written here decide the bytes, so they have to match what CmdAim
                // reads.
                body.Write(random_.NextInt(1, 8), uint8_t{0}, 1.5f, std::vector<Vec3>(random_.NextInt(0, 4), Up));
                return command("CmdAim");
            default:
                net::WriteSample(body, {object, client.Messages.ServerTime(), {client.Position}, client.Epoch});
                return Pack(net::MotionMessage{{body.View()}});
        }
    }

    RandomGenerator random_;
    TestGame game_{TestNetwork::Over::Sockets};
    // Initialised in the order of declaration: the game, its server, then the guests who join it.
    TestPeer &server_ = game_.Serve(), &ann_ = game_.Join("Ann"), &bob_ = game_.Join("Bob"), &den_ = game_.Add("Liars");
    std::vector<Liar> liars_;
    int frames_ = 0;
};

}  // namespace
}  // namespace engine
