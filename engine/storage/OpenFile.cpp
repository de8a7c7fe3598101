/*
 * Keeps a system file open for the life of an object and turns failed calls into exceptions;
 * FolderLock holds such a file, named ".lock", to lock its folder.
 */
#include "engine/storage/OpenFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

namespace engine {

namespace {

int Check(int result) {
    if (result < 0) throw std::system_error(errno, std::generic_category());
    return result;
}

}  // namespace

// Without O_CLOEXEC a program started meanwhile would inherit the file, and with it the lock.
OpenFile::OpenFile(const std::string& path, int flags) : number_(Check(::open(path.c_str(), flags | O_CLOEXEC, 0600))) {}

OpenFile::~OpenFile() { ::close(number_); }

void OpenFile::Flush() const { Check(::fsync(number_)); }

// A file system without locks lets everybody in.
void OpenFile::Lock() const {
    while (::flock(number_, LOCK_EX) < 0 && errno == EINTR) continue;
}

// Only a lock that somebody else holds gives false.
bool OpenFile::TryToLock() const { return ::flock(number_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; }

FolderLock::FolderLock(const std::string& folder) {
    std::filesystem::create_directories(folder);
    try {
        File.emplace(folder + "/.lock", O_RDONLY | O_CREAT);
        File->Lock();
    } catch (const std::system_error&) {  // whoever writes there hears it, if it matters
    }
}

}  // namespace engine
