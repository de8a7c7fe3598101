/*
 * Runs whole games from small scene files and checks how they end: by a signal, after a set time,
 * with a script or through typed input. A component in the scene takes its task from a static
 * function when it starts, so the fixture stores the task before it runs the game. Each run gets
 * its own peer, and the frame number saved on quitting is read back through the preferences.
 */
#include "engine/play/Play.h"

#include "engine/base/Commands.h"
#include "engine/base/Peer.h"
#include "engine/base/Screen.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Tween.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "tests/engine/scene/TestContent.h"

#include <chrono>
#include <csignal>
#include <thread>

namespace engine {

// Does what the test wants of it, and saves when the game ends.
struct Caretaker : Component {
    // The scene file creates the component by name and can't hand it anything, so the task waits
    // here.
    static inline std::function<void(Caretaker&)> Work;
    Ref<ui::TextField> name;

    void OnStart() override {
        Application::Current().OnQuit.Add(
            this, [this] { Preferences::SetInt("Frames", static_cast<int>(GetStage().Time.Now().Frame)); });
        // Takes the task out before running it, so none is left for the next run. An empty
        // function would throw here.
        std::exchange(Work, nullptr)(*this);
    }
};
COMPONENT(Caretaker) {}
SCREEN(Caretaker) { self.name = screen.Page("House", {.ShowsScene = true}).FormRow("Name").Field(); }

namespace {

struct Runs : TestContent {
    Runs() {
        std::filesystem::copy("content/Interface", File("Interface"), std::filesystem::copy_options::recursive);
        Write("House.scene", "object \"Caretaker\"\n  Caretaker\n");
    }

    // The exit code, and the frame in which the game saved.
    std::pair<int, int> Play(std::vector<std::string> arguments, std::function<void(Caretaker&)> work,
                             const std::string& scene = "House") {
        // Read before the new peer becomes the current one, then set again under that peer.
        const std::string content = Assets::Root(), data = File("data");
        Peer player("Player");
        const Peer::Scope as(player);
        Assets::SetRoot(content);
        Caretaker::Work = std::move(work);
        arguments.insert(arguments.end(), {"--scene", scene, "--data", data, "--figures", "/dev/null"});
        const int code = engine::Play(arguments);
        // The peer is still the current one here, as it was when the game saved.
        return {code, Preferences::GetInt("Frames")};
    }
};

TEST_F(Runs, AServerSavesAtAnEndSignalAndMayHoldItBack) {
    const auto [code, frames] = Play({"--headless", "--real-time"}, [](Caretaker& caretaker) {
        Application::Current().OnQuitAsked.Add(&caretaker, [&](QuitRequest& request) {
            // The game goes on until the Quit 0.05 seconds later. More than one frame in the save
            // shows that it did.
            request.HoldBack = true;
            CallLater(caretaker, 0.05f, [] { Application::Current().Quit(); });
        });
        // Comes after the callback is added, so the request finds it. A signal that nobody handles
        // would end the test program itself.
        std::raise(SIGTERM);
    });
    EXPECT_EQ(code, 0);
    EXPECT_GT(frames, 1);
}

TEST_F(Runs, NeitherBeginInTheLoadingScreenNorNowhere) {
    Write("Scenes.asset", "SceneList\n  scenes \"House\" \"Loading\"\n");
    Write("Loading.scene", "object \"Nothing\"\n");
    // The first two name the loading scene, with and without its ending, and the third names no
    // scene. The task is empty because the run must fail before anything starts.
    for (const char* scene : {"Loading", "Loading.scene", "Hous"})
        EXPECT_THROW(Play({"--headless", "--seconds", "1"}, {}, scene), UsageError) << scene;
}

TEST_F(Runs, APausedGameStillComesToItsEnd) {
    // The 2 seconds are counted apart from the time scale. At 60 frames a second they make 120,
    // even with the game's time standing still.
    EXPECT_EQ(Play({"--headless", "--seconds", "2"}, [](Caretaker& caretaker) { caretaker.GetStage().Time.Scale = 0; }),
              std::pair(0, 120));
}

TEST_F(Runs, ALongFrameCountsForTheScriptAsForTheGame) {
    Write("wait.script", "wait 0.5\n");
    float played = 0;
    Play({"--headless", "--real-time", "--script", File("wait.script")}, [&](Caretaker& caretaker) {
        Application::Current().OnQuit.Add(
            &caretaker, [&] { played = static_cast<float>(caretaker.GetStage().Time.Now().UnscaledElapsed); });
        // One frame longer than the script's whole wait of 0.5 seconds. If it counted in full for
        // the script but hardly for the game, the time played would stay below 0.3.
        std::this_thread::sleep_for(std::chrono::milliseconds(600));
    });
    EXPECT_GT(played, 0.3f);
}

// Needs a display of its own: xvfb-run build/dev/play_tests --gtest_also_run_disabled_tests
TEST_F(Runs, DISABLED_ARealWindowTakesAClickAndAWord) {
    std::string typed;
    Play({"--seconds", "20", "--size", "800x600"}, [&](Caretaker& caretaker) {
        caretaker.name->Submitted.Add([&](const std::string& text) {
            typed = text;
            Application::Current().Quit();
        });
        // Leaves time for the window to come up before it is searched for.
        CallLater(caretaker, 0.5f, [&] {
            const Int2 at(ui::ScreenArea(caretaker.name->Owner()).Center());
            // The closing & runs the commands in the background, so the game can go on drawing and
            // take the input. The height is flipped because the tool counts from the top. Select
            // all, copy, End and paste double the text, and Return submits it.
            const std::string command = fmt::format(
                "xdotool search --name 'A living city' windowfocus mousemove --window %1 {} {} click 1 && xdotool type --delay 500 'Zoë wasd' && "
                "xdotool key ctrl+a ctrl+c End ctrl+v Return &",
                at.x, Screen::Size().y - at.y);
            EXPECT_EQ(std::system(command.c_str()), 0);
        });
    });
    EXPECT_EQ(typed, "Zoë wasdZoë wasd");
}

}  // namespace
}  // namespace engine
