#pragma once

#include "game/accounts/JsonRecord.h"

// Records as files of the peer's data folder. A path begins with a slash.
namespace game::JsonDataService {

bool Exists(std::string_view path);
bool WriteText(std::string_view path, std::string_view text);
std::optional<std::string> ReadText(std::string_view path);
void SetAside(std::string_view path, std::string_view why);

// Whenever the process dies, the file holds the old record or the new one.
template <typename Record>
bool SaveData(std::string_view path, const Record& record) {
    return WriteText(path, WriteRecord(record, Json::Layout::Indented));
}

// None when there is no such file, or none that can be read. One that makes no sense is kept under another name, where no save
// will replace it.
template <typename Record>
std::optional<Record> LoadData(std::string_view path) {
    std::string why;
    const std::optional<std::string> text = ReadText(path);
    std::optional<Record> record = text ? ReadRecord<Record>(*text, why) : std::nullopt;
    if (text && !record) SetAside(path, why);
    return record;
}

}  // namespace game::JsonDataService
