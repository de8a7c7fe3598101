#pragma once

#include <optional>
#include <string>
#include <string_view>

// The files in the current peer's data folder. A peer without a folder keeps them in memory until it ends.
// A name may have folders in it ("profile/coins.json"), but never leads out of the data folder. Only this user can read
// the files. What fails gives one error line.
namespace engine::DataFiles {

// The file is on the disk when the call returns. Whenever the process dies, it holds the old bytes or the new ones.
bool Write(std::string_view name, std::string_view bytes);
std::optional<std::string> Read(std::string_view name);  // none, and no line, when there is no such file
bool Exists(std::string_view name);
bool Remove(std::string_view name);
// Keeps a file that its reader cannot make sense of as "<name>.unreadable-1", and says so in a warning.
bool SetAside(std::string_view name);

// Writes in the same way at any path, and on any thread. Throws a std::system_error.
void ReplaceAt(const std::string& path, std::string_view bytes);

// The data folder of a player who names none, by the rules of XDG. Empty when the user has no home.
std::string FolderOfUser();

}  // namespace engine::DataFiles
