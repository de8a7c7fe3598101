#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

// The files in the current peer's data folder. A peer without a folder keeps them in memory until it ends.
// A name may have folders in it ("profile/coins.json"), but never leads out of the data folder. Only this user can read
// the files. What fails gives one error line.
namespace engine::DataFiles {

// The file is on the disk when the call returns. Whenever the process dies, it holds the old bytes or the new ones. A file that
// can't be read is never replaced.
bool Write(std::string_view name, std::string_view bytes);
// None only when there is no such file. One that can't be read throws a std::system_error, since it may be all that somebody
// has. A checksum that fits the bytes is taken off. One that does not fit stays, so that whoever reads the file cannot make
// sense of it.
std::optional<std::string> Read(std::string_view name);
bool Exists(std::string_view name);
bool Remove(std::string_view name);
// Keeps a file that its reader cannot make sense of as "<name>.unreadable-1", and says so in a warning.
bool SetAside(std::string_view name);

// For files that only programs write. `edit` reads what there is and gives the new bytes, or none to leave the file alone.
// Meanwhile no other process edits files of the same folder. A checksum follows the bytes: its line must go when a person
// changes the file.
bool Edit(std::string_view name, const std::function<std::optional<std::string>()>& edit);

// The same at any path, and on any thread. They throw a std::system_error.
void ReplaceAt(const std::string& path, std::string_view bytes);
std::string SetAsideAt(const std::string& path);  // where the file lies now

// The data folder of a player who names none, by the rules of XDG. Empty when the user has no home.
std::string FolderOfUser();

}  // namespace engine::DataFiles
