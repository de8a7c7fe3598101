/*
 * Sends reports of player actions by one of two ways. With a port address, each report is an HTTP
 * POST in its own routine; without one it queues in waiting_ until the line, opened on demand by
 * OnFrame, can carry it. The answers of both ways end in NoteWhetherHeard and may set
 * hasForgottenGame_.
 */
#include "game/matchmaking/side/MasterServerMessenger.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/hosting/Http.h"
#include "engine/net/Network.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/matchmaking/MatchMessages.h"

namespace game {

COMPONENT(MasterServerMessenger) {}

void MasterServerMessenger::OnCreate() {
    NetworkClient::IgnoreObjects(line_);
    line_.OnOpened.Add([this](NetworkConnection&) { SendWaiting(); });
    line_.OnClosed.Add([this](const NetworkConnection& master) {
        // Reports still queued are dropped here and count as unheard. A close with an empty queue
        // leaves isHeard_ as it was.
        if (!std::exchange(waiting_, {}).empty()) NoteWhetherHeard(false, master.CloseReason().value_or("it has gone"));
    });
    line_.Handle<HostReportAnswerMessage>(nullptr, [this](const HostReportAnswerMessage& answer) {
        // A 404 sets the flag and also counts as unheard, being 400 or more.
        hasForgottenGame_ = answer.Status == 404;
        NoteWhetherHeard(answer.Status < 400, fmt::format("the answer is {}", answer.Status));
    });
}

void MasterServerMessenger::OnStart() { GetStage().Keep(Owner()); }

void MasterServerMessenger::OnFrame() {
    constexpr double LongestRest = 7;  // a host reports more often
    if (!line_.Connection() && !waiting_.empty() &&
        !line_.Connect({.Address = Master.Host, .Port = Master.Port, .Key = Master.Key}))
        waiting_.clear();
    line_.Receive();
    SendWaiting();
    line_.Flush();
    // With the last report at 100 s, the line stops on the first frame after 107 s.
    if (line_.IsConnected() && Uptime() > lastReport_ + LongestRest) line_.Stop();
}

void MasterServerMessenger::SendWaiting() {
    if (!line_.IsConnected()) return;
    for (const std::string& report : std::exchange(waiting_, {})) line_.Send(HostReportMessage{report});
}

void MasterServerMessenger::Finish() {
    SendWaiting();
    line_.Stop();
}

void MasterServerMessenger::NotifyMasterServerOfPlayerAction(std::string playerName, PlayerActions action,
                                                             std::string serverName, int players) {
    const PlayerActionData data{std::move(playerName), action, std::move(serverName), players};
    lastReport_ = Uptime();
    if (_portAddress.empty()) return waiting_.push_back(data.Write());
    StartRoutine(SendPostRequest(_portAddress, data.Write()));
}

// A host repeats its report, so the log says only when the master server goes and comes.
Routine MasterServerMessenger::SendPostRequest(std::string url, std::string body) {
    // The routine owns url and body by value, since it runs on after its caller has returned.
    HttpRequest request;
    request.Method = "POST";
    request.Url = std::move(url);
    request.Body = std::move(body);
    const HttpCall call(std::move(request));
    co_await Until([&] { return call.IsDone(); });
    const HttpResponse& response = call.Response();
    hasForgottenGame_ = response.Status == 404;
    NoteWhetherHeard(!response.Failed(), response.Failed() ? response.Error : response.Body);
}

void MasterServerMessenger::NoteWhetherHeard(bool isHeard, const std::string& what) {
    // Only a change gets past this. As isHeard_ starts true, a first success logs nothing and a
    // first failure warns.
    if (std::exchange(isHeard_, isHeard) == isHeard) return;
    if (isHeard) Log::Detail("Response : {}", what);
    else Log::Warning("Error : {}", what);
}

}  // namespace game
