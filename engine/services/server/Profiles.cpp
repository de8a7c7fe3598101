/*
 * Stores small JSON records for each user and serves them below "/db/users". Both routes go
 * through one check that the request comes from the user named in the path, and only then reach
 * Read or Write. Write also limits the size of a record, their number and the room they take.
 */
#include "engine/services/server/Profiles.h"

#include "engine/services/server/Answers.h"

namespace engine {

namespace {

constexpr int MostRecordsOfAUser = 8;
constexpr size_t LongestRecordName = 64, LongestRecord = 8 << 10;  // bytes; the game's have less than 1 KB

}  // namespace

Profiles::Profiles(Store& store, const Users& users) : store_(store), users_(users) {
    store_.Define(R"(
        CREATE TABLE IF NOT EXISTS records (
            user TEXT NOT NULL REFERENCES users, name TEXT NOT NULL, text TEXT NOT NULL, PRIMARY KEY (user, name));)");
}

std::vector<HttpRoute> Profiles::Routes() {
    // Read and Write have the same parameters so that one wrapper fits both, which is why Read
    // takes a text it does not use.
    const auto forItsOwner = [this](decltype(&Profiles::Read) answer) {
        return [this, answer](const HttpQuestion& asked) -> HttpAnswer {
            const std::optional<std::string> user = users_.UserOf(asked);
            // The client answers a 401 by renewing its token and asking again, so this must stay
            // apart from the 403 below.
            if (!user) return {401, "Sign in first."};
            if (user != asked.Arguments[0]) return {403, "This is another user's profile."};
            return (this->*answer)(*user, asked.Arguments[1], asked.Body);
        };
    };
    return {{"GET", "/db/users/*/*", forItsOwner(&Profiles::Read)}, {"PUT", "/db/users/*/*", forItsOwner(&Profiles::Write)}};
}

// That nothing is stored is 204, since any server in the way may answer 404, and the game would take it for a new player.
HttpAnswer Profiles::Read(const std::string& user, const std::string& record, const std::string&) {
    const auto row = store_.Find("SELECT text FROM records WHERE user = ? AND name = ?", {user, record});
    return row ? HttpAnswer{200, row->Text(0), "application/json"} : HttpAnswer{204};
}

HttpAnswer Profiles::Write(const std::string& user, const std::string& record, const std::string& text) {
    if (record.size() > LongestRecordName) return {400, "The record's name is too long."};
    if (text.size() > LongestRecord) return {413, "The record is too long."};
    if (!Json::Parse(text)) return {400, "The record is no JSON."};
    const bool isKnown = store_.Find("SELECT 1 FROM records WHERE user = ? AND name = ?", {user, record}).has_value();
    // Between 0.8 and 0.9 full, stored records can still be replaced, but no new ones are added.
    if (store_.Fullness() > (isKnown ? RoomForKnownThings : RoomForNewThings)) return NoRoom();
    // Counts and writes in one statement. The record itself is left out of the count, so a user
    // with 8 can still replace one, as 7 < 8, while a ninth finds 8 and writes nothing.
    const int written = store_.Run(
        "REPLACE INTO records SELECT ?1, ?2, ?3 WHERE (SELECT count(*) FROM records WHERE user = ?1 AND name <> ?2) < ?4",
        {user, record, text, MostRecordsOfAUser});
    return written ? HttpAnswer{204} : HttpAnswer{403, "The profile has no room for another record."};
}

}  // namespace engine
