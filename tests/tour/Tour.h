#pragma once

#include "engine/play/loop/EndSignals.h"
#include "tests/engine/hosting/FreePort.h"

#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tour {

// A command of the program `city`, with a folder and a log of its own. It ends with this process, however that ends.
class Program {
public:
    Program(const std::string& folder, std::string name, const std::vector<std::string>& arguments);
    ~Program();
    Program(const Program&) = delete;

    bool IsRunning();
    int ExitCode() const { return exitCode_; }  // once it has ended; as shells count
    void Signal(int signal);
    std::string Log() const;

    // Lines for a player's script. They are done when the program has come for the next ones.
    void Send(std::string_view lines) const;
    bool HasTakenAll() const;

    const std::string Name, Folder, LogFile;

private:
    int id_ = -1, lines_ = -1, exitCode_ = 0;
};

std::string TextOf(const std::string& path);
std::string PortOf(std::string_view address);  // HOST:PORT/KEY
std::string SignUp(std::string_view name);     // lines on the page "New account", until he sees the list of worlds

// One stop of the walk: some servers and players. Whatever is missing ends the test, with the seam where it shows, what was
// seen instead and the log that tells more. The logs of a stop that failed stay beside this program.
struct Tour : testing::Test {
    Tour();
    ~Tour() override;

    const std::string& Folder() const { return folder_; }
    // In this stop's copy of the content folder, such as the length of a round. Before the programs start.
    void Change(const std::string& file, const std::string& from, const std::string& to) const;
    // A server's command. The result follows `mark` in what it says once it is ready. One that was killed is started again with
    // the same name, and with its port if others know that.
    std::string Serve(const std::string& name, std::vector<std::string> arguments, std::string_view mark,
                      const std::string& port = std::to_string(engine::FreePort()));
    // Somebody at a screen, far from the servers. The folder stays when the same player comes again.
    Program& Play(const std::string& name, std::vector<std::string> arguments = {});

    Program& The(std::string_view name);  // who was started last by that name

    using Lines = std::pair<Program*, std::string>;
    void Do(std::string_view seam, std::initializer_list<Lines> players);  // all at once; it takes as long as the slowest
    void Do(std::string_view seam, Program& player, const std::string& lines) { Do(seam, {Lines(&player, lines)}); }
    void ExpectEnd(std::string_view seam, Program& program, int exitCode = 0);
    void Kill(Program& program);
    // The word that follows those in what the program says.
    std::string ExpectLog(std::string_view seam, Program& program, std::string_view words);
    void Picture(Program& player, std::string_view name);
    static std::optional<std::string> PictureFile(std::string_view name);  // none unless TOUR_PICTURES names a folder for them

private:
    Program& Start(const std::string& name, const std::vector<std::string>& arguments);
    bool Await(const std::function<bool()>& isSo);

    const std::string folder_;
    engine::EndSignals signals_;
    bool isInterrupted_ = false;
    std::deque<Program> programs_;
};

}  // namespace tour
