#pragma once

#include <span>
#include <string>

namespace engine {

// Runs a scene until it is over: in a window, headless, by a script, or as a server in real time. Rooms join with a
// RunPart. The arguments are those of ./run; the result is the exit code. Throws a UsageError for a wrong argument.
// A command that serves a scene calls Play({"--scene", "OpenWorld", "--headless", "--real-time"}).
int Play(std::span<const std::string> arguments);

std::string PlayHelp();  // the options, those of the parts too

}  // namespace engine
