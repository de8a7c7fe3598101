/*
 * Runs the whole game on a content folder made for one test. StartedGame fills a temporary folder
 * and keeps it for the test's life; Restart builds a GameRun on it, whose world, stage and frame
 * loop end with the run. Tests write their files, call Restart, then step frames or play script
 * lines.
 */
#pragma once

#include "city/City.h"
#include "engine/base/Peer.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/scene/Scenes.h"
#include "engine/script/Script.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace city {

// One run of the program, from its start menu.
struct GameRun {
    explicit GameRun(const std::string& folder) : Player("Player", folder + "/data") { Assets::SetRoot(folder); }
    // Runs before the members go, so the world ends while the stage still stands.
    ~GameRun() { World::DisposeDefault(); }

    void Open(std::string_view scene) {
        World::CreateDefault();
        Scenes::Load(scene);
        Frames(2);
    }
    void Frames(int count) {
        for (int frame = 0; frame < count; ++frame) Loop.Frame();
    }
    bool Play(std::string_view lines) {
        return Script("test", lines).Run([&] { Loop.Frame(); });
    }
    template <typename T>
    T& The() const {
        return *Ref(Stage.FindFirst<T>());
    }

    Peer Player;
    Peer::Scope As{Player};
    engine::Stage Stage;
    FrameLoop Loop{Stage};
};

// A content folder with the game's own theme and loading screen, and a data folder that outlasts a run.
struct StartedGame : testing::Test {
    StartedGame() {
        // mkdtemp replaces the X's in the buffer itself, so Folder must already hold the pattern.
        Folder = ::mkdtemp(Folder.data());
        std::filesystem::create_directories(Folder + "/Scenes");
        // The path is relative to the working directory. Without the recursive option, subfolders
        // are not copied.
        std::filesystem::copy("content/Interface", Folder + "/Interface");
        std::filesystem::copy("content/Scenes/Loading.scene", Folder + "/Scenes");
        Write("Scenes.asset",
              "SceneList\n  scenes \"Scenes/StartMenu\" \"Scenes/Loading\" \"Scenes/RaceTrack\" \"Scenes/Yard\"\n");
        Write("Scenes/RaceTrack.scene", "object \"Track\"\n");
        Write("Scenes/Yard.scene", "object \"Yard\"\n");
    }
    ~StartedGame() override {
        // The run ends before its files go.
        Game.reset();
        std::filesystem::remove_all(Folder);
    }

    void Write(std::string_view name, std::string_view text) const {
        // The stream closes at the end of the statement, so the file is complete for the next
        // reader. Its folder must exist.
        std::ofstream(fmt::format("{}/{}", Folder, name)) << text;
    }
    // `fields` are those of the menu's controller.
    void WriteMenu(std::string_view fields) const {
        // Fields after the first need a line break and four spaces before them.
        Write("Scenes/StartMenu.scene", fmt::format("object \"Menu\" #1\n  MainMenuSceneSelectionController\n    {}\n"
                                                    "object \"Bootstrapper\"\n  GameBootstrapper\n    selectionController #1\n"
                                                    "    reportResult true\n",
                                                    fields));
    }
    void Restart(std::string_view scene = "StartMenu") {
        // Both runs use the one default world, so the old one ends before the new one begins.
        Game.reset();
        Game.emplace(Folder).Open(scene);
    }

    std::string Folder = std::filesystem::temp_directory_path() / "start-XXXXXX";
    std::optional<GameRun> Game;
};

}  // namespace city
