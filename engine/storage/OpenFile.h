#pragma once

#include <optional>
#include <string>

namespace engine {

// A file or folder of the system while it is open. What fails throws a std::system_error.
class OpenFile {
public:
    OpenFile(const std::string& path, int flags);  // as open(2) takes them; only this user can read a new file
    ~OpenFile();
    OpenFile(const OpenFile&) = delete;

    int Number() const { return number_; }
    void Flush() const;  // to the disk

    // One at a time has the lock, here or in any process, until it is closed. A process that is killed gives it back.
    void Lock() const;  // waits for its turn
    bool TryToLock() const;

private:
    int number_;
};

// One program at a time has a folder's lock. It lies on a file that only this user can open: a folder itself can be locked by
// everybody who may look into it. One that this user can't open, as after a start as root, bars nobody.
struct FolderLock {
    explicit FolderLock(const std::string& folder);  // makes the folder, and waits for its turn
    std::optional<const OpenFile> File;
};

}  // namespace engine
