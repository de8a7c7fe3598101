/*
 * Runs a room under a steady stream of damaged messages and throws as soon as an error is logged.
 * In each frame Ann moves the shared crate, the game runs, and the liars act from one peer of
 * their own. At the end they are dismissed, and the crate, the player list and the room's
 * properties must be just what Ann and Ben made of them. The crate's X counts the frames, so the
 * last check needs no record of its own.
 */
#pragma once

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "tests/engine/net/Meddler.h"
#include "tests/engine/relay/BareRoomClient.h"
#include "tests/engine/relay/CrateGame.h"

namespace engine {

// Ann and Ben play among clients that send mutations of all that an honest one says. One that is thrown out comes again.
// `Frame` and `Finish` throw when something has gone wrong.
class RoomFuzzer {
public:
    int Messages = 0, Datagrams = 0, Visits = 0;

    // The same seed gives the same choices, so a run can be repeated with it.
    explicit RoomFuzzer(uint32_t seed) : random_(RandomGenerator::FromIndex(seed)) {}
    ~RoomFuzzer() { Dismiss(); }

    void Frame() {
        const LogCapture log;
        ann_.Do([&] { Crate::At(CrateGame::Shared).X = ++frames_; });
        game_.Frame();
        den_.Do([&] {
            for (Liar& liar : liars_) Act(liar);
        });
        // Empties the diaries, which would otherwise grow with each visit.
        for (TestPeer* peer : {&ann_, &ben_}) CrateGame::Read(*peer);
        // Warnings about unreadable messages are expected here. An error fails the run, with its
        // text as the fault.
        for (const LogLine& line : log.Lines()) Expect(line.Level != LogLevel::Error, line.Text);
    }

    // The ten seconds are far more than the half second for which a place is kept, so no liar may
    // be left among the players. Burn with 1 is not above 1e30, hence "a bit". No frames of the
    // fuzzer may follow, as there are no liars any more.
    void Finish() {
        Dismiss();
        game_.Run(10);
        ann_.Do([] { Ref(RoomClient::FindView(CrateGame::Shared))->Call<&Crate::Burn>(RoomTarget::Others, 1); });
        game_.Run(1);
        Expect(CrateGame::Read(ben_).back() == "it burns a bit", "Ann and Ben can't play on");
        ben_.Do([&] {
            Expect(Crate::At(CrateGame::Shared).X == frames_, "somebody has moved Ann's crate");
            Expect(RoomClient::Players().size() == 2, "a liar is left");
            Expect(RoomClient::CurrentRoom()->Properties.Size() == 0, "somebody has changed the room");
        });
    }

private:
    struct Liar {
        bool IsStranger = false;
        std::unique_ptr<BareRoomClient> Client;
        double Since = 0;
    };

    static void Expect(bool isSo, const std::string& fault) {
        if (!isSo) throw std::runtime_error(fault);
    }
    void Dismiss() {
        // Clients are destroyed in the peer that made them. A second call, from the destructor
        // after Finish, finds an empty list.
        den_.Do([&] { liars_.clear(); });
    }

    void Act(Liar& liar) {
        constexpr double LongestVisit = 2;
        // Starts a visit at first, after being thrown out, and after two seconds, so that joining
        // and leaving are tried again and again.
        if (!liar.Client || liar.Client->ClosedFor || Uptime() > liar.Since + LongestVisit) {
            ++Visits;
            liar = {liar.IsStranger, std::make_unique<BareRoomClient>(liar.IsStranger ? "" : "Dock"), Uptime()};
            liar.Client->Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
        }
        BareRoomClient& client = *liar.Client;
        client.Line.Receive();
        // Waits for a player number, as the ids of its own views are computed from it.
        if (client.Line.IsConnected() && (liar.IsStranger || client.Number != 0)) {
            const Bytes honest = HonestMessage(client);
            const bool lies = random_.NextInt(0, 4) != 0;
            // Packed bytes go straight to the connection, since a mutation need not be a message
            // any more. Some go out unchanged, which brings the service into states that damage
            // alone would seldom reach.
            client.Line.Connection()->SendPacked(lies ? Mutated(honest, random_) : honest,
                                                 random_.NextInt(0, 2) ? Delivery::Reliable : Delivery::Unreliable);
            // Adds 1 for a mutation and 0 for an honest message.
            Messages += lies;
        }
        client.Line.Flush();
    }

    // Packs one message of a random kind. Kinds with two labels are drawn twice as often as those
    // with one.
    Bytes HonestMessage(const BareRoomClient& client) {
        using namespace relay;
        // Either Ann's crate or a view in the client's own range, so that both forbidden and
        // permitted ids are mutated.
        const int32_t view = random_.NextInt(0, 2) ? CrateGame::Shared : client.Number * ViewsOfAPlayer + 1;
        NetWriter body;
        switch (random_.NextInt(0, 15)) {
            case 0:
                return Pack(HelloMessage{"crates", "1"});
            case 1:
                return Pack(JoinMessage{.Room = "Dock", .MayCreate = true, .ExpectedUsers = {"a", "b"}, .NickName = "Eve"});
            case 2:
                return Pack(SetRoomMessage{.IsOpen = false, .Changed = Table()});
            case 3:
                return Pack(SetPlayerMessage{"Eve", Table()});
            case 4:
            case 5:
                body.Write(RoomValue(Table()));
                return Pack(SendMessage{{RoomTarget::All}, client.Line.ServerTime(), {0, 155, {body.Take()}}});
            case 6:
                return Pack(LoadingMessage{true});
            case 7:
                return Pack(ChatHelloMessage{"crates", "1", "a guess"});
            case 8:
            case 9:
                return Pack(client.States(view, body.View()));
            case 10:
                return Pack(SendLastStatesMessage{client.Line.ServerTime(), client.States(view, Bytes(4, 1)).States});
            case 11:
            case 12:
                return Pack(CreateMessage{client.Number * ViewsOfAPlayer + 2, "Box", Up, Identity, {7}});
            case 13:
                // The same id that the case above creates, so objects come and go in any order,
                // also before they exist.
                return Pack(DestroyMessage{client.Number * ViewsOfAPlayer + 2});
            default:
                // The two arguments that Push takes from its caller. The message itself is not
                // among them.
                body.Write(1, 0);
                return Pack(SendMessage{{RoomTarget::OthersBuffered},
                                        client.Line.ServerTime(),
                                        {view, FunctionHash(FullTypeName<Crate>, "Push"), {body.Take()}}});
        }
    }
    // Mixes key types, nests a table in an array and has a letter of two bytes, so that mutations
    // hit lengths and types at several depths.
    RoomTable Table() {
        RoomTable table;
        table.Set("Position", Up);
        table.Set(7, RoomArray{1, 2.5f, "héllo", RoomTable()});
        return table;
    }

    RandomGenerator random_;
    // Those who were thrown out come again at once, and would soon be too many, or fill the room with the places kept for them.
    CrateGame game_{/*longestAbsence=*/0.5, /*mostOfOneAddress=*/10'000};
    // Ann has to join first to lead. These come after the game in the class, as they are made by
    // it.
    TestPeer &ann_ = game_.Join("Ann"), &ben_ = game_.Join("Ben"), &den_ = game_.Add("Liars");
    std::vector<Liar> liars_ = std::vector<Liar>(5);
    int frames_ = 0;
};

}  // namespace engine
