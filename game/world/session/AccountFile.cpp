/*
 * Loads the accounts from their file, adds new ones until there are enough, and derives a token
 * for each, by whose hash Find looks it up. The records and the entries run in parallel and the
 * hashes lead to indices, so none of the three may be reordered or shortened alone. Save changes
 * only what is in memory, and Flush then writes the whole file. The constructor checks all records
 * before it adds to them.
 */
#include "game/world/session/AccountFile.h"

#include "engine/base/Log.h"
#include "engine/hosting/Secrets.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/SavedFiles.h"
#include "game/screens/PlayerText.h"

#include <set>

namespace game {

namespace {

constexpr size_t SaltBytes = 16;

[[noreturn]] void Fail(std::string_view why) {
    throw std::runtime_error(fmt::format("{} in the data folder: {}", AccountFile::FileName, why));
}

// Each save replaces the whole file, so two servers would undo each other's.
std::vector<Json> ReadRecords() {
    SavedFiles::ClaimForServer();
    const std::optional<std::string> text = DataFiles::Read(AccountFile::FileName);
    // No file is no error: it means that there are no accounts yet.
    if (!text) return {};
    std::string why = "it is no list";
    const std::optional<Json> list = Json::Parse(*text, &why);
    if (!list || !list->IsArray()) Fail(why);
    return {list->Items().begin(), list->Items().end()};
}

// A missing value is the usual one. A wrong one is refused, since the next save would replace it.
Account AccountOf(const Json& record) {
    const auto refuse = [&](std::string_view name, std::string_view takes) {
        Fail(fmt::format("\"{}\" of the account {} takes {}", name, record["id"].Write(), takes));
    };
    const auto number = [&](std::string_view name, int least, int most, int usual = 0) {
        // The usual value passes through the same range check as a written one. Since refuse ends
        // in a throw, the value below is there and within its range.
        const std::optional<int> value = record[name].IsNull() ? usual : record[name].AsInt();
        if (!value || value < least || value > most) refuse(name, fmt::format("{} to {}", least, most));
        return *value;
    };
    const std::string username = record["username"].AsText().value_or("");
    const Json &ownsProperty = record["ownsProperty"], &slots = record["slots"];
    if (!IsName(username)) refuse("username", "1 to 32 letters that can be seen, without a blank at either end");
    // AsBool gives an optional, so this asks whether the value is a boolean at all. A plain false
    // passes.
    if (!ownsProperty.IsNull() && !ownsProperty.AsBool()) refuse("ownsProperty", "true or false");
    if (!slots.IsNull() && !slots.AsText()) refuse("slots", "a text");
    return {.Id = number("id", 1, 1'000'000'000),
            .Username = username,
            .Status = static_cast<uint8_t>(number("status", 0, UINT8_MAX)),
            .Funds = number("funds", 0, INT32_MAX, Account().Funds),
            .ExperiencePoints = number("experiencePoints", 0, INT32_MAX),
            .Nutrition = number("nutrition", 0, INT32_MAX, Account().Nutrition),
            .OwnsProperty = ownsProperty.AsBool().value_or(Account().OwnsProperty),
            .Slots = slots.AsText().value_or("")};
}

Json NewRecord(int id) {
    return Json::Object({{"id", id},
                         {"username", fmt::format("Player{}", id)},
                         {"status", 0},
                         {"funds", Account().Funds},
                         {"experiencePoints", 0}});
}

}  // namespace

AccountFile::AccountFile(int atLeast) : records_(ReadRecords()) {
    // The 0 gives the set a last element even for an empty file, so that the first new id is 1.
    std::set<int32_t> ids{0};
    for (const Json& record : records_) {
        if (const int32_t id = AccountOf(record).Id; !ids.insert(id).second)
            Fail(fmt::format("two accounts have the id {}", id));
    }
    // New ids follow the highest and fill no gaps: with the ids 3 and 7 and an atLeast of 4, the
    // accounts 8 and 9 are added.
    for (int id = *ids.rbegin() + 1; std::ssize(records_) < atLeast; ++id) records_.push_back(NewRecord(id));

    const std::optional<std::string> key = Secrets::KeyFile("world/tokens.key");
    if (!key) Fail("the key of its tokens cannot be kept");
    bool hasChanged = false;
    for (Json& record : records_) {
        // New records come here without a salt as well, so this also marks them for writing.
        if (!record["salt"].AsText()) record.Set("salt", Secrets::RandomToken(SaltBytes)), hasChanged = true;
        const Account account = AccountOf(record);
        // With the id in it, two accounts that were given the same salt still get different
        // tokens.
        const std::string salt = fmt::format("{} {}", account.Id, *record["salt"].AsText());
        entries_.push_back({account, Secrets::ToHex(Secrets::Pbkdf2Sha1(*key, salt, /*iterations=*/1, /*length=*/20))});
        byHash_[Secrets::Sha256(entries_.back().Token)] = entries_.size() - 1;
    }
    // The salts are random, so tokens from salts that were not written would be void at the next
    // start.
    if (hasChanged && !Write()) Fail("it cannot be written");
}

bool AccountFile::Write() const {
    return DataFiles::Write(FileName, Json::Array(records_).Write(Json::Layout::Indented) + "\n");
}

void AccountFile::Find(const std::string& token, Answer answer) {
    const auto found = byHash_.find(Secrets::Sha256(token));
    // The answer is given before Find returns, and is empty for an unknown token.
    answer(found == byHash_.end() ? std::nullopt : std::optional(entries_[found->second].Account));
}

void AccountFile::Save(const Account& account) {
    const auto entry = std::ranges::find(entries_, account.Id, [](const Entry& each) { return each.Account.Id; });
    // An account that is not in the file is ignored, not added.
    if (entry == entries_.end()) return;
    entry->Account = account;
    Json& record = records_[static_cast<size_t>(entry - entries_.begin())];
    // Set replaces single values, so the name, the status and whatever else the record holds stay
    // as they were read.
    record.Set("funds", account.Funds);
    record.Set("experiencePoints", account.ExperiencePoints);
    record.Set("nutrition", account.Nutrition);
    record.Set("ownsProperty", account.OwnsProperty);
    record.Set("slots", account.Slots);
}

bool AccountFile::Flush() {
    const bool isKept = Write();
    if (!isKept) Log::Error("{} cannot be written. What the players earn is lost if this server ends before.", FileName);
    return isKept;
}

}  // namespace game
