/*
 * Runs the game inside a test, frame by frame or by script, with a temporary folder that several
 * runs can share as if the game were started again.
 */
#pragma once

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Http.h"
#include "engine/scene/Stage.h"
#include "engine/script/Script.h"
#include "engine/services/Services.h"
#include "engine/services/ServicesServer.h"
#include "game/Game.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace game {

// One run of the game on a machine with this data folder. Every answer of a server takes one frame.
struct GameRun {
    explicit GameRun(const std::string& folder = {}) : Player("Player", folder) {}

    void Use(const ServicesServer& server) { HostedServices::Configure({.Url = server.Address()}); }
    void Frames(int count = 1, float seconds = 1 / 60.0f) {
        for (int frame = 0; frame < count; ++frame) {
            // Waiting first means that answers to calls sent in one frame are there for the next,
            // so tests can count frames instead of real time.
            WaitForHttpCalls();
            Stage.Frame(seconds);
        }
    }
    bool Play(std::string_view lines) {
        return Script("test", lines).Run([&] { Frames(); });
    }
    template <typename T>
    T& The() const {
        return *Ref(Stage.FindFirst<T>(/*includeInactive=*/true));
    }

    Peer Player;
    Peer::Scope As{Player};
    engine::Stage Stage;
};

struct FrontEnd : testing::Test {
    // mkdtemp replaces the six X's in place and creates the folder, so each test has its own.
    FrontEnd() { Folder = ::mkdtemp(Folder.data()); }
    ~FrontEnd() override { std::filesystem::remove_all(Folder); }

    std::string Folder = std::filesystem::temp_directory_path() / "front-end-XXXXXX";
    LogCapture Log;
};

}  // namespace game
