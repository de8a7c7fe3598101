#include "engine/storage/DataFiles.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"

#include <fcntl.h>
#include <sys/file.h>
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

template <typename Result>
Result Check(Result result) {
    if (result < 0) throw std::system_error(errno, std::generic_category());
    return result;
}

struct OpenFile {
    const int Number;
    OpenFile(const fs::path& path, int flags) : Number(Check(::open(path.c_str(), flags | O_CLOEXEC, 0600))) {}
    OpenFile(const OpenFile&) = delete;
    ~OpenFile() { ::close(Number); }
};

bool StaysInside(std::string_view name) {
    const fs::path path(name);
    const auto isPlain = [](const fs::path& part) { return !part.empty() && part != "." && part != ".."; };
    return !name.empty() && name.find('\0') == std::string_view::npos && path.is_relative() &&
           std::ranges::all_of(path, isPlain);
}

// Gives the work the file's path. False, after an error line, when it throws.
template <typename Work>
bool Try(std::string_view name, std::string_view what, const Work& work) {
    if (!StaysInside(name)) {
        Log::Error("\"{}\" is no name for a file in the data folder", name.substr(0, 200));
        return false;
    }
    const fs::path path = fs::path(Peer::Current().DataFolder()) / name;
    try {
        work(path);
        return true;
    } catch (const std::system_error& error) {
        Log::Error("{} cannot be {}: {}", path.string(), what, error.code().message());
        return false;
    }
}

// Writes beside the file and renames. The lock on the folder keeps two processes out of each other's draft.
void Replace(const fs::path& path, std::string_view bytes) {
    fs::create_directories(path.parent_path());
    const OpenFile folder(path.parent_path(), O_RDONLY | O_DIRECTORY);
    ::flock(folder.Number, LOCK_EX);
    const fs::path draft = path.string() + ".new";
    try {
        const OpenFile file(draft, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW);
        while (!bytes.empty()) bytes.remove_prefix(Check(::write(file.Number, bytes.data(), bytes.size())));
        Check(::fsync(file.Number));
        fs::rename(draft, path);
    } catch (const std::system_error&) {
        ::unlink(draft.c_str());
        throw;
    }
    Check(::fsync(folder.Number));
}

std::string ReadAll(const fs::path& path) {
    const OpenFile file(path, O_RDONLY);
    std::string bytes;
    char block[16384];
    while (const ssize_t count = Check(::read(file.Number, block, sizeof block))) bytes.append(block, count);
    return bytes;
}

}  // namespace

bool Write(std::string_view name, std::string_view bytes) {
    return Try(name, "written", [&](const fs::path& path) {
        if (HasFolder()) Replace(path, bytes);
        else (*inMemory)[std::string(name)] = bytes;
    });
}

std::optional<std::string> Read(std::string_view name) {
    std::optional<std::string> bytes;
    Try(name, "read", [&](const fs::path& path) {
        if (Exists(name)) bytes = HasFolder() ? ReadAll(path) : inMemory->find(name)->second;
    });
    return bytes;
}

bool Exists(std::string_view name) {
    bool exists = false;
    Try(name, "looked for", [&](const fs::path& path) { exists = HasFolder() ? fs::exists(path) : inMemory->contains(name); });
    return exists;
}

bool Remove(std::string_view name) {
    return Try(name, "removed", [&](const fs::path& path) {
        if (HasFolder()) fs::remove(path);
        else inMemory->erase(std::string(name));
    });
}

bool SetAside(std::string_view name) {
    return Try(name, "set aside", [&](const fs::path& path) {
        std::string other;
        for (int number = 1; other.empty() || Exists(other); ++number) other = fmt::format("{}.unreadable-{}", name, number);
        if (HasFolder()) fs::rename(path, fs::path(Peer::Current().DataFolder()) / other);
        else if (auto file = inMemory->extract(std::string(name))) (*inMemory)[other] = std::move(file.mapped());
        Log::Warning("{} cannot be understood. It is kept as {}.", path.string(), other);
    });
}

void ReplaceAt(const std::string& path, std::string_view bytes) { Replace(path, bytes); }

std::string FolderOfUser() {
    constexpr std::string_view Name = "living-city";
    const char *data = std::getenv("XDG_DATA_HOME"), *home = std::getenv("HOME");
    if (data && *data == '/') return fmt::format("{}/{}", data, Name);
    return home && *home ? fmt::format("{}/.local/share/{}", home, Name) : "";
}

}  // namespace engine::DataFiles
