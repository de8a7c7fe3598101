#pragma once

#include <optional>
#include <string>
#include <string_view>

// A player's progress in files of the data folder. Each save replaces a whole file, so two games would undo each other's. The
// first one that claims the folder has it until its peer ends. Another one is a guest: what it saves stays in its memory.
namespace engine::SavedFiles {

// Both claim the folder first. Whoever finds a file that can't be read is a guest from there on, and gets none.
std::optional<std::string> Load(std::string_view name);
bool Save(std::string_view name, std::string_view bytes);

// For progress that is kept elsewhere. The first claim of a guest takes two seconds and gives a warning.
void Claim();
bool IsGuest();  // since its claim

void ClaimForServer();  // throws when it would be a guest: its players' things are kept, or it doesn't start

}  // namespace engine::SavedFiles
