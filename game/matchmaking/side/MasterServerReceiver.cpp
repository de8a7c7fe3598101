#include "game/matchmaking/side/MasterServerReceiver.h"

#include "engine/base/LogCausedBy.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/matchmaking/NewMasterServer.h"

namespace game {

COMPONENT(MasterServerReceiver) {
    field("host", &MasterServerReceiver::host).Help("0.0.0.0 hears other machines too, 127.0.0.1 only this one");
    field("port", &MasterServerReceiver::port).Range(0, 65535);
}

void MasterServerReceiver::OnStart() {
    _masterServer = GetStage().FindFirst<NewMasterServer>();
    NetworkServer::Messages().Handle<HostReportMessage>(
        this, [this](NetworkConnection& host, const HostReportMessage& message) {
            const HttpQuestion report{.Body = message.Report, .Sender = host.Address()};
            host.Send(HostReportAnswerMessage{Take(inbox_, *_masterServer->Names, report).Status});
        });
    StartHttpServer();
}

void MasterServerReceiver::StartHttpServer() {
    std::vector<HttpRoute> routes{{"POST", "/", [this, known = _masterServer->Names](const HttpQuestion& question) {
                                       return Take(inbox_, *known, question);
                                   }}};
    for (const char* method : {"GET", "PUT", "PATCH", "DELETE"})
        routes.push_back({method, "/", [](const HttpQuestion&) { return HttpAnswer{404}; }});
    _httpListener = std::make_unique<HttpListener>(HttpListenerSettings{.Host = host, .Port = port}, std::move(routes));
    Log::Detail("Master server listening for HTTP POST requests...");
}

// Runs on the listener's threads.
HttpAnswer MasterServerReceiver::Take(Inbox& inbox, const GameNames& known, const HttpQuestion& question) {
    std::string why = "its encoding is unknown or wrong";
    const std::optional<std::string> text = question.Text();
    std::optional<PlayerActionData> data = text ? PlayerActionData::Read(*text, why) : std::nullopt;
    const auto isTooLong = [](const std::string& name) { return name.size() > NewMasterServer::LongestName; };
    if (data && (isTooLong(data->playerName) || isTooLong(data->serverName))) why = "a name is too long", data.reset();
    if (!data) {
        Log::Warning("A report from {} cannot be read: {}", question.Sender, why);
        return {400, "This is no player action"};
    }
    // The host then registers its game again.
    const bool isUnknown =
        data->playerAction == PlayerActions::PlayerBeganHosting && !known.Has(question.Sender, data->serverName);
    const std::lock_guard lock(inbox.Mutex);
    inbox.Reports.push_back({*std::move(data), question.Sender});
    return isUnknown ? HttpAnswer{404, "This game is unknown"} : HttpAnswer{200, "Message received"};
}

void MasterServerReceiver::OnFrame() {
    std::vector<Report> reports;
    {
        const std::lock_guard lock(inbox_.Mutex);
        reports.swap(inbox_.Reports);
    }
    for (const Report& report : reports) {
        const PlayerActionData& data = report.Data;
        const LogCausedBy sender(report.Sender);
        if (data.players > 0) _masterServer->NotePlayers(data.serverName, data.players, report.Sender);
        // Hosts repeat it, and thousands of them would fill the log.
        const bool isRepeated = data.playerAction == PlayerActions::PlayerBeganHosting &&
                                _masterServer->HostStillServes(data.serverName, report.Sender);
        if (isRepeated) continue;
        Log::Detail("Received HTTP POST data: {}", ForLog(data.Write()));
        HandlePlayerAction(data, report.Sender);
    }
}

void MasterServerReceiver::HandlePlayerAction(const PlayerActionData& data, const std::string& sender) {
    constexpr const char* Names[] = {"PlayerJoined", "PlayerLeft", "PlayerCheating", "PlayerBeganHosting"};
    const auto action = static_cast<size_t>(data.playerAction);
    if (action >= std::size(Names)) {
        return Log::Detail("There was an issue with the action : {} : passed to the server",
                           static_cast<int>(data.playerAction));
    }
    Log::Detail("THE PLAYER ACTION IS {}", Names[action]);
    const std::string player = ForLog(data.playerName), game = ForLog(data.serverName);
    switch (data.playerAction) {
        case PlayerActions::PlayerJoined:
            Log::Detail("Player {} joined the server. {}", player, game);
            return _masterServer->PlayerHasArrived(data.serverName, data.playerName, sender);
        case PlayerActions::PlayerLeft:
            Log::Detail("Player {} left the server. {}", player, game);
            return _masterServer->PlayerHasLeft(data.serverName, data.playerName, sender);
        case PlayerActions::PlayerCheating:
            return Log::Information("Player {} is flagged for cheating on server {}", player, game);
        case PlayerActions::PlayerBeganHosting:
            Log::Detail("Player {} has begun hosting a new server", player);
            return _masterServer->HostServes(data.serverName, sender);
    }
}

}  // namespace game
