/*
 * Replaces whole files in such a way that a reader finds the old bytes or the new ones, and uses a
 * map for a peer without a data folder. Try turns a system error into a log line and false, while
 * Read lets it through. Write and Edit both end in Replace, which needs the folder's lock:
 * ReplaceAt takes it for one replacement, Edit holds it from the reading to the writing. Edit adds
 * a checksum line, which Read takes off.
 */
#include "engine/storage/DataFiles.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/storage/OpenFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <system_error>

namespace engine::DataFiles {

namespace {

namespace fs = std::filesystem;

PerPeer<std::map<std::string, std::string, std::less<>>> inMemory;

bool HasFolder() { return !Peer::Current().DataFolder().empty(); }

// Throws a std::system_error for a name that leads out of the data folder.
fs::path PathOf(std::string_view name) {
    const fs::path path(name);
    // "a/../b" fails by its second part, and "a/" by the empty one at its end.
    const auto isPlain = [](const fs::path& part) { return !part.empty() && part != "." && part != ".."; };
    // The empty name is tested apart, since all_of holds when there are no parts. A zero byte
    // would cut the name short in the system call.
    if (name.empty() || name.find('\0') != std::string_view::npos || path.is_absolute() || !std::ranges::all_of(path, isPlain))
        throw std::system_error(std::make_error_code(std::errc::invalid_argument), "A name for a file in the data folder");
    return Peer::Current().DataFolder() / path;
}

// Gives the work the file's path. False, after an error line, when it throws.
template <typename Work>
bool Try(std::string_view name, std::string_view what, const Work& work) {
    try {
        work(PathOf(name));
        return true;
    } catch (const std::system_error& error) {
        Log::Error("{}/{} cannot be {}: {}", Peer::Current().DataFolder(), name.substr(0, 200), what, error.code().message());
        return false;
    }
}

ssize_t Check(ssize_t result) {
    if (result < 0) throw std::system_error(errno, std::generic_category());
    return result;
}

// None only when there is no such file.
std::optional<std::string> ReadAll(const fs::path& path) {
    try {
        const OpenFile file(path, O_RDONLY);
        std::string bytes;
        char block[16384];
        while (const ssize_t count = Check(::read(file.Number(), block, sizeof block))) bytes.append(block, count);
        return bytes;
    } catch (const std::system_error& error) {
        const std::error_code& why = error.code();
        // The second case is a name such as "a/b" where "a" is a file.
        if (why == std::errc::no_such_file_or_directory || why == std::errc::not_a_directory) return std::nullopt;
        throw std::system_error(why, path.string() + " cannot be read");
    }
}

// Writes beside the file and renames. The folder is locked.
void Replace(const fs::path& path, std::string_view bytes) {
    // The draft lies in the same folder, since a rename is atomic only within one file system. Its
    // fixed name is why the folder must be locked: two writers would share it.
    const fs::path draft = path.string() + ".new";
    ReadAll(path);  // throws when nothing may take its place
    try {
        // O_TRUNC clears a draft that a killed process left, and O_NOFOLLOW refuses a link in its
        // place.
        const OpenFile file(draft, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW);
        while (!bytes.empty()) bytes.remove_prefix(Check(::write(file.Number(), bytes.data(), bytes.size())));
        // The bytes have to reach the disk before the rename, or a power cut could leave the name
        // on an unfilled file.
        file.Flush();
        fs::rename(draft, path);
    } catch (const std::system_error&) {
        ::unlink(draft.c_str());
        throw;
    }
    // The rename itself is sure to last only once the folder is flushed.
    OpenFile(path.parent_path(), O_RDONLY | O_DIRECTORY).Flush();
}

// CRC-32, which notices every flipped bit.
std::string ChecksumLine(std::string_view bytes) {
    uint32_t rest = ~0u;
    for (const unsigned char byte : bytes) {
        rest ^= byte;
        for (int bit = 0; bit < 8; ++bit) rest = (rest >> 1) ^ (rest & 1 ? 0xEDB88320 : 0);
    }
    // The line has 19 bytes for any content, as the sum fills eight digits: no bytes at all give
    // "00000000". TakeOffChecksum relies on that, so a file of 24 bytes has 5 of content.
    return fmt::format("\nchecksum {:08x}\n", ~rest);
}

void TakeOffChecksum(std::string& bytes) {
    const size_t length = ChecksumLine({}).size();
    if (bytes.size() < length) return;
    const std::string_view content = std::string_view(bytes).substr(0, bytes.size() - length);
    if (bytes.ends_with(ChecksumLine(content))) bytes.resize(content.size());
}

// Takes the first free number, so files set aside earlier stay.
std::string AsideName(std::string_view name, const std::function<bool(const std::string&)>& exists) {
    for (int number = 1;; ++number) {
        if (std::string other = fmt::format("{}.unreadable-{}", name, number); !exists(other)) return other;
    }
}

void Warn(std::string_view name, std::string_view other) {
    Log::Warning("{} cannot be understood. It is kept as {}.", name, other);
}

}  // namespace

bool Write(std::string_view name, std::string_view bytes) {
    return Try(name, "written", [&](const fs::path& path) {
        if (HasFolder()) ReplaceAt(path, bytes);
        else (*inMemory)[std::string(name)] = bytes;
    });
}

// The lock is held while `edit` runs. So `edit` must not call Write, Edit or ReplaceAt for the
// same folder, which would wait for that lock forever. Read and SetAside take no lock and may be
// called.
bool Edit(std::string_view name, const std::function<std::optional<std::string>()>& edit) {
    return Try(name, "written", [&](const fs::path& path) {
        std::optional<FolderLock> lock;
        if (HasFolder()) lock.emplace(path.parent_path());
        const std::optional<std::string> bytes = edit();
        if (!bytes) return;
        // This asks whether there is a data folder, not whether the lock was gained: a FolderLock
        // without its file counts too.
        if (lock) Replace(path, *bytes + ChecksumLine(*bytes));
        else (*inMemory)[std::string(name)] = *bytes;
    });
}

std::optional<std::string> Read(std::string_view name) {
    std::optional<std::string> bytes;
    if (HasFolder()) bytes = ReadAll(PathOf(name));
    else if (const auto found = inMemory->find(name); found != inMemory->end()) bytes = found->second;
    if (bytes) TakeOffChecksum(*bytes);
    return bytes;
}

bool Exists(std::string_view name) {
    bool exists = false;
    Try(name, "looked for", [&](const fs::path& path) { exists = HasFolder() ? fs::exists(path) : inMemory->contains(name); });
    return exists;
}

// A missing file is no failure, as fs::remove then returns false without throwing.
bool Remove(std::string_view name) {
    return Try(name, "removed", [&](const fs::path& path) {
        if (HasFolder()) fs::remove(path);
        else inMemory->erase(std::string(name));
    });
}

bool SetAside(std::string_view name) {
    return Try(name, "set aside", [&](const fs::path& path) {
        if (HasFolder()) return void(SetAsideAt(path));
        const std::string other = AsideName(name, Exists);
        if (auto file = inMemory->extract(std::string(name))) (*inMemory)[other] = std::move(file.mapped());
        Warn(name, other);
    });
}

void ReplaceAt(const std::string& path, std::string_view bytes) {
    const FolderLock lock(fs::path(path).parent_path());
    Replace(path, bytes);
}

std::string SetAsideAt(const std::string& path) {
    const std::string other = AsideName(path, [](const std::string& taken) { return fs::exists(taken); });
    fs::rename(path, other);
    Warn(path, other);
    return other;
}

std::string FolderOfUser() {
    constexpr std::string_view Name = "living-city";
    const char *data = std::getenv("XDG_DATA_HOME"), *home = std::getenv("HOME");
    // A relative XDG_DATA_HOME is ignored. Then a HOME of "/home/me" gives
    // "/home/me/.local/share/living-city".
    if (data && *data == '/') return fmt::format("{}/{}", data, Name);
    return home && *home ? fmt::format("{}/.local/share/{}", home, Name) : "";
}

}  // namespace engine::DataFiles
