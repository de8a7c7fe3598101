/*
 * Turns the path of a record into a file name and passes its whole text to or from storage,
 * telling a missing file apart from one that cannot be read. Failures come back as false or none.
 */
#include "game/profile/saving/JsonDataService.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/SavedFiles.h"

namespace game::JsonDataService {

namespace {

// Only one slash goes: "/a.json" becomes "a.json", while "a.json" stays as it is.
std::string_view NameOf(std::string_view path) { return path.substr(path.starts_with('/') ? 1 : 0); }

}  // namespace

bool Exists(std::string_view path) { return DataFiles::Exists(NameOf(path)); }

bool WriteText(std::string_view path, std::string_view text) {
    Log::Detail("{}",
                Exists(path) ? "Data exists. Deleting old file and writing a new one." : "Writing file for the first time.");
    if (SavedFiles::Save(NameOf(path), text)) return true;
    Log::Error("Unable to save data due to: {} cannot be written", path);
    return false;
}

std::optional<std::string> ReadText(std::string_view path) {
    // A file that exists but gives no text also returns none here, without the message below,
    // which fits only a missing one.
    if (std::optional<std::string> text = SavedFiles::Load(NameOf(path)); text || Exists(path)) return text;
    // Every first start comes here, so it is no error.
    Log::Detail("Cannot load file at {}{}. File does not exist!", Peer::Current().DataFolder(), path);
    return std::nullopt;
}

void SetAside(std::string_view path, std::string_view why) {
    Log::Error("Fail to load data due to: {}", why);
    DataFiles::SetAside(NameOf(path));
}

}  // namespace game::JsonDataService
