#include "city/start/DataSaver.h"

#include "engine/scene/Describe.h"
#include "engine/scene/FieldJson.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/SavedFiles.h"

#include <fmt/core.h>

namespace city {

COMPONENT(DataSaver) {
    field.Order(-1000);  // other components find the saved values in their first hooks
    field("persisterName", &DataSaver::persisterName).Help("The names of the files begin with it");
    field("objectsToPersist", &DataSaver::objectsToPersist).Help("A file belongs to a place in this list: add at the end");
}

namespace {

using namespace std::string_view_literals;

// A file is a stream of records: a header (root object 1, header id -1, version 1.0), the string that is object 1, and an end
// mark. The string is its length as a varint, and then the JSON.
constexpr std::string_view Head = "\x00\x01\0\0\0\xFF\xFF\xFF\xFF\x01\0\0\0\0\0\0\0\x06\x01\0\0\0"sv;
constexpr char EndMark = 0x0B;
constexpr unsigned MoreFollows = 0x80;
constexpr size_t LongestLength = 5;  // bytes

std::string Wrap(std::string_view text) {
    std::string bytes(Head);
    size_t length = text.size();
    for (; length >= MoreFollows; length /= MoreFollows) bytes += static_cast<char>(length | MoreFollows);
    bytes += static_cast<char>(length);
    return bytes.append(text) + EndMark;
}

std::optional<std::string_view> Unwrap(std::string_view bytes) {
    if (!bytes.starts_with(Head) || !bytes.ends_with(EndMark)) return std::nullopt;
    const std::string_view record = bytes.substr(Head.size(), bytes.size() - Head.size() - 1);
    uint64_t length = 0;
    for (size_t i = 0; i < std::min(record.size(), LongestLength); ++i) {
        const auto byte = static_cast<uint8_t>(record[i]);
        length |= uint64_t{byte % MoreFollows} << (7 * i);
        if (byte < MoreFollows) return record.size() - i - 1 == length ? std::optional(record.substr(i + 1)) : std::nullopt;
    }
    return std::nullopt;
}

bool ReadInto(SettingsAsset& asset, std::string_view bytes) {
    const std::optional<std::string_view> text = Unwrap(bytes);
    const std::optional<Json> json = text ? Json::Parse(*text) : std::nullopt;
    return json && FromJson(asset, *json);
}

std::string TextOf(const Ref<SettingsAsset>& asset) { return asset ? ToJson(*asset).Write() : ""; }

}  // namespace

std::string DataSaver::FileName(size_t index) const { return fmt::format("{0}_{1}.pso", persisterName, index); }

void DataSaver::Load() {
    kept_.clear();
    for (size_t i = 0; i < objectsToPersist.size(); ++i) {
        const Ref<SettingsAsset>& asset = objectsToPersist[i];
        const std::string file = FileName(i);
        const std::optional<std::string> bytes = SavedFiles::Load(file);
        if (asset && bytes && !ReadInto(*asset, *bytes)) DataFiles::SetAside(file);
        kept_.push_back(TextOf(asset));
    }
}

// The game may be killed.
Routine DataSaver::SaveChanges() {
    while (true) {
        co_await Seconds(5);
        if (Enabled()) Save();
    }
}

void DataSaver::Save() {
    kept_.resize(objectsToPersist.size());
    for (size_t i = 0; i < objectsToPersist.size(); ++i) {
        const std::string text = TextOf(objectsToPersist[i]);
        if (text != kept_[i] && SavedFiles::Save(FileName(i), Wrap(text))) kept_[i] = text;
    }
}

}  // namespace city
