#pragma once

#include "engine/hosting/HttpListener.h"
#include "engine/scene/Component.h"
#include "game/matchmaking/side/PlayerActionData.h"

#include <mutex>

namespace game {

class GameNames;
class NewMasterServer;

// Hears what hosts report to the master server beside it.
class MasterServerReceiver final : public Component {
public:
    std::string host = "0.0.0.0";
    int port = 8088;  // 0: a free one

    int Port() const { return _httpListener ? _httpListener->Port() : 0; }
    void StartHttpServer();
    void HandlePlayerAction(const PlayerActionData& data, const std::string& sender);

    void OnStart() override;
    void OnFrame() override;

private:
    struct Report {
        PlayerActionData Data;
        std::string Sender;
    };
    // Between the listener's threads and the frame.
    struct Inbox {
        std::mutex Mutex;
        std::vector<Report> Reports;
    };
    static HttpAnswer Take(Inbox& inbox, const GameNames& known, const HttpQuestion& question);

    Ref<NewMasterServer> _masterServer;
    Inbox inbox_;
    std::unique_ptr<HttpListener> _httpListener;  // last, so that it ends first
};

}  // namespace game
