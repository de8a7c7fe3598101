#include "engine/storage/SavedFiles.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/OpenFile.h"

#include <fcntl.h>

#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <stdexcept>
#include <system_error>
#include <thread>

namespace engine::SavedFiles {

namespace {

using namespace std::chrono_literals;

struct Hold {
    std::unique_ptr<const OpenFile> Lock;  // none before the first load, and without a data folder
    bool IsGuest = false;
    std::map<std::string, std::string, std::less<>> Kept;  // what a guest has saved
};
PerPeer<Hold> hold;

// A player who starts the game again at once does not become the guest of the one that is about to end.
bool IsFree(const OpenFile& lock) {
    for (int tries = 0; tries < 20; ++tries) {
        if (lock.TryToLock()) return true;
        std::this_thread::sleep_for(100ms);
    }
    return false;
}

}  // namespace

void Claim() {
    const std::string& folder = Peer::Current().DataFolder();
    if (hold->Lock || folder.empty()) return;
    try {
        std::filesystem::create_directories(folder);
        hold->Lock = std::make_unique<OpenFile>(folder + "/in-use", O_RDWR | O_CREAT);
    } catch (const std::system_error&) {
        return;  // nothing can be saved there, and each save says so
    }
    hold->IsGuest = !IsFree(*hold->Lock);
    if (hold->IsGuest) Log::Warning("Another game is open in {}. What happens in this one is not kept.", folder);
}

std::optional<std::string> Load(std::string_view name) {
    Claim();
    if (const auto kept = hold->Kept.find(name); kept != hold->Kept.end()) return kept->second;
    try {
        return DataFiles::Read(name);
    } catch (const std::system_error& error) {
        Log::Error("{}", error.what());
        hold->IsGuest = true;  // it would replace what it doesn't know
        return std::nullopt;
    }
}

bool Save(std::string_view name, std::string_view bytes) {
    Claim();
    if (!hold->IsGuest) return DataFiles::Edit(name, [&] { return std::string(bytes); });
    hold->Kept[std::string(name)] = bytes;
    return true;
}

bool IsGuest() { return hold->IsGuest; }

void ClaimForServer() {
    Claim();
    if (IsGuest()) throw std::runtime_error("Each server needs a data folder of its own: name one with --data");
}

}  // namespace engine::SavedFiles
