/*
 * Runs this same program again as a child process with the scene to play, one at a time, and ends
 * it with a signal.
 */
#include "city/editor/view/Playtest.h"

#include "engine/base/Log.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <csignal>
#include <filesystem>
#include <vector>

namespace city {

void Playtest::Begin(const std::string& scene) {
    End();
    std::vector<std::string> words{
        std::filesystem::read_symlink("/proc/self/exe"), "--scene", "CityOnFoot", "--roads", scene, "--no-menu"};
    std::vector<char*> arguments;
    // These point into words, which must not change until the spawn.
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    if (::posix_spawn(&game_, arguments.front(), nullptr, nullptr, arguments.data(), environ) == 0) return;
    game_ = 0;
    engine::Log::Warning("The game does not start.");
}

void Playtest::End() {
    // Zero means no game; kill would take it as our whole process group.
    if (game_ == 0) return;
    ::kill(game_, SIGTERM);
    ::waitpid(game_, nullptr, 0);
    game_ = 0;
}

}  // namespace city
