/*
 * Keeps accounts, the server on which each one plays, and the places of houses in an SQL database.
 * The server column ties the methods together: Enter sets it, Leave and LeaveAll empty it, and
 * Write and WriteSlots change a row only while it names the server that asks. Houses are a
 * separate table, filled from what game servers report and read when worlds are listed or opened.
 * Nothing here opens a transaction, so a caller that needs several writes to hold together has to
 * wrap them in one.
 */
#include "game/online/master/AccountStore.h"

#include "engine/base/Log.h"
#include "game/online/Packets.h"

namespace game {

namespace {

std::vector<int32_t> Ids(const std::vector<Store::Row>& rows) {
    std::vector<int32_t> ids;
    for (const Store::Row& row : rows) ids.push_back(static_cast<int32_t>(row.Integer(0)));
    return ids;
}

}  // namespace

// Each statement creates what is absent and leaves the rest, so this can run on a new database and
// on one already in use. The index on server covers just the rows of those who play, the same
// condition by which Players and LeaveAll select.
AccountStore::AccountStore(Store& store, const std::string& nameOfNew) : store_(store) {
    store_.Define(R"(
        CREATE TABLE IF NOT EXISTS players (
            id INTEGER PRIMARY KEY AUTOINCREMENT, mail TEXT NOT NULL UNIQUE, username TEXT NOT NULL UNIQUE COLLATE NOCASE,
            password TEXT NOT NULL, status INTEGER NOT NULL, funds INTEGER NOT NULL, experience INTEGER NOT NULL,
            nutrition INTEGER NOT NULL, property INTEGER NOT NULL, slots TEXT NOT NULL, server TEXT NOT NULL);
        CREATE INDEX IF NOT EXISTS players_by_server ON players (server) WHERE server <> '';
        CREATE TABLE IF NOT EXISTS houses (
            player INTEGER NOT NULL, world TEXT NOT NULL, server TEXT NOT NULL, seen INTEGER NOT NULL,
            PRIMARY KEY (player, world, server)) WITHOUT ROWID;
        CREATE INDEX IF NOT EXISTS houses_by_world ON houses (world, server);
        CREATE TABLE IF NOT EXISTS names (name TEXT NOT NULL);)");
    // This writes only while the table is empty. Later starts may pass another nameOfNew, and the
    // first name still stays.
    store_.Run("INSERT INTO names SELECT ? WHERE NOT EXISTS (SELECT 1 FROM names)", {nameOfNew});
}

// The constructor has put a row there, which is why the result is used without a check.
std::string AccountStore::Name() { return store_.Find("SELECT name FROM names")->Text(0); }

std::optional<AccountStore::Login> AccountStore::FindLogin(const std::string& mail) {
    const auto row = store_.Find("SELECT id, password FROM players WHERE mail = ?", {mail});
    return row ? std::optional(Login{static_cast<int32_t>(row->Integer(0)), row->Text(1)}) : std::nullopt;
}

bool AccountStore::IsTaken(const std::string& mail, const std::string& username) {
    // The username column ignores the case of ASCII letters and the mail column doesn't: "Anna" is
    // taken once "anna" exists, but two spellings of an address are two addresses.
    return store_.Find("SELECT 1 FROM players WHERE mail = ? OR username = ?", {mail, username}).has_value();
}

std::optional<int32_t> AccountStore::Add(const std::string& mail, const std::string& username,
                                         const std::string& passwordHash) {
    const Account fresh;
    // The remainder lies between -2147483646 and 2147483646, so abs and + 1 give 1 to 2147483647:
    // it fits an int32_t and is never 0, which callers use for no account. A remainder of -5 gives
    // 6, for example. A clash of number, mail or username inserts nothing and returns no row, so
    // the caller gets nullopt.
    const auto row =
        store_.Find(R"(INSERT INTO players VALUES (abs(random() % 2147483647) + 1, ?, ?, ?, ?, ?, ?, ?, ?, ?, '')
                       ON CONFLICT DO NOTHING RETURNING id)",
                    {mail, username, passwordHash, int64_t{fresh.Status}, int64_t{fresh.Funds}, int64_t{fresh.ExperiencePoints},
                     int64_t{fresh.Nutrition}, int64_t{fresh.OwnsProperty}, fresh.Slots});
    return row ? std::optional(static_cast<int32_t>(row->Integer(0))) : std::nullopt;
}

std::optional<Account> AccountStore::Read(int32_t id) {
    // The query stands outside the try, so a failing database reaches the caller as an error and
    // isn't mistaken for a bad row.
    const auto row = store_.Find(
        "SELECT username, status, funds, experience, nutrition, property, slots FROM players WHERE id = ?", {int64_t{id}});
    if (!row) return std::nullopt;
    const auto number = [&](size_t column) { return static_cast<int32_t>(row->Integer(column)); };
    try {
        // The slots are checked but not returned. An account whose slots can't be read is thus
        // turned away here, before a game server asks for them by themselves.
        PacketText::Expect(row->Text(6));
        return Account{.Id = id,
                       .Username = PacketText::Expect(row->Text(0)),
                       .Status = static_cast<uint8_t>(number(1)),
                       .Funds = number(2),
                       .ExperiencePoints = number(3),
                       .Nutrition = number(4),
                       .OwnsProperty = number(5) != 0};
    } catch (const std::exception&) {  // somebody has edited it: SQLite takes anything in any column
        Log::Error("Account {} can't play until its row in worldmaster.db is mended: a column there makes no sense", id);
        return std::nullopt;
    }
}

std::string AccountStore::Slots(int32_t id) {
    const auto row = store_.Find("SELECT slots FROM players WHERE id = ?", {int64_t{id}});
    return row ? row->Text(0) : "";
}

bool AccountStore::Write(const Account& account, const std::string& server) {
    // Username and status are left out, so a game server can't change them this way. The count of
    // rows tells whether the account was still on that server.
    return store_.Run("UPDATE players SET funds = ?, experience = ?, nutrition = ?, property = ? WHERE id = ? AND server = ?",
                      {int64_t{account.Funds}, int64_t{account.ExperiencePoints}, int64_t{account.Nutrition},
                       int64_t{account.OwnsProperty}, int64_t{account.Id}, server}) > 0;
}

bool AccountStore::WriteSlots(int32_t id, const std::string& slots, const std::string& server) {
    return store_.Run("UPDATE players SET slots = ? WHERE id = ? AND server = ?", {slots, int64_t{id}, server}) > 0;
}

std::string AccountStore::ServerOf(int32_t id) {
    const auto row = store_.Find("SELECT server FROM players WHERE id = ?", {int64_t{id}});
    return row ? row->Text(0) : "";
}

void AccountStore::Enter(int32_t id, const std::string& server) {
    // This overwrites whatever server stood there, so the caller must first make sure that no
    // other one still has the player.
    store_.Run("UPDATE players SET server = ? WHERE id = ?", {server, int64_t{id}});
}

void AccountStore::Leave(int32_t id, const std::string& server) {
    // The server is part of the condition so that a late message does no harm: if account 7 has
    // moved from A to B, Leave(7, A) matches no row and 7 stays on B.
    store_.Run("UPDATE players SET server = '' WHERE id = ? AND server = ?", {int64_t{id}, server});
}

void AccountStore::LeaveAll() { store_.Run("UPDATE players SET server = '' WHERE server <> ''"); }

std::vector<int32_t> AccountStore::PlayersOn(const std::string& server) {
    return Ids(store_.Query("SELECT id FROM players WHERE server = ?", {server}));
}

std::vector<int32_t> AccountStore::Players() { return Ids(store_.Query("SELECT id FROM players WHERE server <> ''")); }

void AccountStore::NoteHouses(const std::string& server, const std::vector<HouseInfo>& houses) {
    for (const HouseInfo& house : houses) {
        const int64_t owner = house.Owner;
        // A house seen at 0 is deleted, and a later time replaces the row with the same player,
        // world and server. Houses that aren't in the list stay as they are, so a full list needs
        // ForgetHouses first.
        if (house.SeenAt != 0)
            store_.Run("INSERT OR REPLACE INTO houses VALUES (?, ?, ?, ?)", {owner, house.World, server, house.SeenAt});
        else store_.Run("DELETE FROM houses WHERE player = ? AND world = ? AND server = ?", {owner, house.World, server});
    }
}

void AccountStore::ForgetHouses(const std::string& server) { store_.Run("DELETE FROM houses WHERE server = ?", {server}); }

void AccountStore::ForgetAllHouses() { store_.Run("DELETE FROM houses"); }

std::vector<AccountStore::KeptHouse> AccountStore::HousesOf(int32_t player) {
    std::vector<KeptHouse> houses;
    // Rows whose time was edited into something other than an integer are passed over, so they
    // can't spoil the whole list. Of the rest, the 50 seen last are enough.
    for (const Store::Row& row : store_.Query(
             "SELECT world, server, seen FROM houses WHERE player = ? AND typeof(seen) = 'integer' ORDER BY seen DESC LIMIT 50",
             {int64_t{player}}))
        houses.push_back({row.Text(0), row.Text(1), row.Integer(2)});
    return houses;
}

std::vector<std::string> AccountStore::ServersWithHousesIn(const std::string& world) {
    std::vector<std::string> servers;
    for (const Store::Row& row : store_.Query("SELECT DISTINCT server FROM houses WHERE world = ?", {world}))
        servers.push_back(row.Text(0));
    return servers;
}

}  // namespace game
