#include "game/matchmaking/side/MasterServerMessenger.h"

#include "engine/base/Log.h"
#include "engine/hosting/Http.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(MasterServerMessenger) {}

void MasterServerMessenger::OnStart() { GetStage().Keep(Owner()); }

void MasterServerMessenger::NotifyMasterServerOfPlayerAction(std::string playerName, PlayerActions action,
                                                             std::string serverName, int players) {
    const PlayerActionData data{std::move(playerName), action, std::move(serverName), players};
    StartRoutine(SendPostRequest(_portAddress, data.Write()));
}

// A host repeats its report, so the log says only when the master server goes and comes.
Routine MasterServerMessenger::SendPostRequest(std::string url, std::string body) {
    HttpRequest request;
    request.Method = "POST";
    request.Url = std::move(url);
    request.Body = std::move(body);
    const HttpCall call(std::move(request));
    co_await Until([&] { return call.IsDone(); });
    const HttpResponse& response = call.Response();
    hasForgottenGame_ = response.Status == 404;
    if (std::exchange(isHeard_, !response.Failed()) == isHeard_) co_return;
    if (response.Failed()) Log::Warning("Error : {}", response.Error);
    else Log::Detail("Response : {}", response.Body);
}

}  // namespace game
