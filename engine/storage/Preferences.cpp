// The file has a line for each key: its type, the key and the value, with tabs between them. Without keys it has an empty line.
// So an empty file is one that was damaged.
#include "engine/storage/Preferences.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/storage/DataFiles.h"

#include <fmt/core.h>

#include <charconv>
#include <map>
#include <optional>
#include <system_error>
#include <variant>

namespace engine::Preferences {

namespace {

constexpr std::string_view FileName = "preferences";
constexpr std::string_view NoKeys = "\n";
// In the order of Value's alternatives, since Format picks a name by the variant's index.
constexpr std::string_view TypeNames[] = {"text", "int", "float"};
using Value = std::variant<std::string, int, float>;
using Values = std::map<std::string, Value, std::less<>>;

// A backslash and a letter of the second text stand for the letter of the first.
constexpr std::string_view Special = "\\\t\n", Escaped = "\\tn";

// Keeps tabs and line ends out of keys and texts, so that in the file they only part fields and
// lines. A tab is at place 1 of Special, so it becomes a backslash and the "t" at place 1 of
// Escaped.
std::string Escape(std::string_view text) {
    std::string result;
    for (const char letter : text) {
        const size_t special = Special.find(letter);
        if (special == std::string_view::npos) result += letter;
        else result += {'\\', Escaped[special]};
    }
    return result;
}

// None for a backslash at the end or before a letter that Escape never puts there.
std::optional<std::string> Unescape(std::string_view text) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\') {
            result += text[i];
            continue;
        }
        const size_t special = ++i < text.size() ? Escaped.find(text[i]) : std::string_view::npos;
        if (special == std::string_view::npos) return std::nullopt;
        result += Special[special];
    }
    return result;
}

// Takes the text up to the mark off the front. None when the mark does not come.
std::optional<std::string_view> TakeUntil(std::string_view& text, char mark) {
    const size_t end = text.find(mark);
    if (end == std::string_view::npos) return std::nullopt;
    // The view moves past the mark, and the old view is cut before it: with the mark "=", "a=b"
    // gives "a" and leaves "b".
    return std::exchange(text, text.substr(end + 1)).substr(0, end);
}

template <typename Number>
std::optional<Value> ParseNumber(std::string_view text) {
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text has to be a number in range: "12x" stops early and gives none.
    return error == std::errc() && end == text.data() + text.size() ? std::optional<Value>(number) : std::nullopt;
}

std::optional<Value> ParseValue(std::string_view type, std::string_view text) {
    if (type == TypeNames[0]) return Unescape(text);
    if (type == TypeNames[1]) return ParseNumber<int>(text);
    return type == TypeNames[2] ? ParseNumber<float>(text) : std::nullopt;
}

std::optional<Values> Parse(std::string_view text) {
    if (text.empty()) return std::nullopt;
    if (text == NoKeys) return Values();
    Values values;
    while (std::optional<std::string_view> line = TakeUntil(text, '\n')) {
        const auto type = TakeUntil(*line, '\t'), rawKey = TakeUntil(*line, '\t');
        // A checksum that did not fit is still in the text. Its lines have no tabs, so the file
        // fails here.
        if (!type || !rawKey) return std::nullopt;
        const std::optional<std::string> key = Unescape(*rawKey);
        const std::optional<Value> value = ParseValue(*type, *line);
        if (!key || !value) return std::nullopt;
        values[*key] = *value;
    }
    // Text after the last line end means that the file was cut off.
    return text.empty() ? std::optional(std::move(values)) : std::nullopt;
}

std::string Format(const Values& values) {
    if (values.empty()) return std::string(NoKeys);
    std::string text;
    for (const auto& [key, value] : values) {
        // A float gets the shortest digits that read back as the same number.
        const std::string plain = std::visit([](const auto& one) { return fmt::format("{}", one); }, value);
        text += fmt::format("{}\t{}\t{}\n", TypeNames[value.index()], Escape(key), Escape(plain));
    }
    return text;
}

// Throws a std::system_error when the file can't be read.
Values Load() {
    const std::optional<std::string> text = DataFiles::Read(FileName);
    // No file means no keys yet. Text that cannot be parsed is set aside, and the values start
    // empty.
    std::optional<Values> values = text ? Parse(*text) : Values();
    if (!values) DataFiles::SetAside(FileName);
    return values.value_or(Values());
}

// Known is what the file held with the changes in Unsaved on top, which wait there until an Edit
// succeeds.
struct Store {
    std::optional<std::string> Folder;  // that the values came from
    Values Known;
    std::map<std::string, std::optional<Value>> Unsaved;  // none: removed

    void ApplyUnsaved() {
        for (const auto& [key, value] : Unsaved) {
            if (value) Known[key] = *value;
            else Known.erase(key);
        }
    }
};

Store& TheStore() {
    static PerPeer<Store> store;
    const std::string& folder = Peer::Current().DataFolder();
    // Folder starts as none, which equals no text, so the first call loads even for a peer without
    // a folder. It is set before Load runs, so a file that cannot be read is not tried again at
    // each Get. A change of folder drops the old values and unsaved changes.
    if (store->Folder == folder) return *store;
    *store = {.Folder = folder};
    try {
        store->Known = Load();
    } catch (const std::system_error& error) {
        Log::Error("{}", error.what());
    }
    return *store;
}

template <typename T>
T Get(std::string_view key, T otherwise) {
    const Values& values = TheStore().Known;
    const auto found = values.find(key);
    // A value of another type counts as missing: an int asked for as a float gives the default.
    const T* value = found == values.end() ? nullptr : std::get_if<T>(&found->second);
    return value ? *value : otherwise;
}

// The file is read again first: another program with the same folder may have changed other keys.
bool Change(std::string_view key, std::optional<Value> value) {
    Store& store = TheStore();
    store.Unsaved[std::string(key)] = std::move(value);
    // Applied before the file is touched, so the value counts in this process even if the write
    // fails.
    store.ApplyUnsaved();
    const bool isKept = DataFiles::Edit(FileName, [&]() -> std::optional<std::string> {
        // If another program has added B=2 while this one sets A=1, the file gets both. When the
        // result equals what was saved, the file is left alone.
        const Values saved = Load();
        store.Known = saved;
        store.ApplyUnsaved();
        return store.Known == saved ? std::nullopt : std::optional(Format(store.Known));
    });
    // After a failure the changes stay and go along with the next one.
    if (isKept) store.Unsaved.clear();
    return isKept;
}

}  // namespace

std::string GetText(std::string_view key, std::string_view otherwise) { return Get(key, std::string(otherwise)); }
int GetInt(std::string_view key, int otherwise) { return Get(key, otherwise); }
float GetFloat(std::string_view key, float otherwise) { return Get(key, otherwise); }
bool Has(std::string_view key) { return TheStore().Known.contains(key); }

bool SetText(std::string_view key, std::string_view value) { return Change(key, std::string(value)); }
bool SetInt(std::string_view key, int value) { return Change(key, value); }
bool SetFloat(std::string_view key, float value) { return Change(key, value); }
bool Remove(std::string_view key) { return Change(key, std::nullopt); }
bool Rename(std::string_view key, std::string_view newKey) {
    const auto found = TheStore().Known.find(key);
    // A missing key counts as success. The value is copied, since Change replaces the map that
    // `found` points into. The old key goes only after the new one is kept, so a failure between
    // them loses nothing.
    return found == TheStore().Known.end() || (Change(newKey, Value(found->second)) && Remove(key));
}

}  // namespace engine::Preferences
