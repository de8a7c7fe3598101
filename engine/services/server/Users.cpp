/*
 * Turns a machine's key into players and users, and hands out the tokens that prove a sign-in. A
 * key gives two identities by hashing. The games identity travels in a short-lived code, from
 * IssueCode to SignInWithCode or Link, while the anonymous one signs in directly with the key.
 * SignIn, Link and Renew end in NewSession when they succeed, and UserOf later turns its token
 * back into a user. Users, identities, codes and sessions share one store, and both rate limits
 * count by sender.
 */
#include "engine/services/server/Users.h"

#include "engine/services/server/Answers.h"
#include "engine/services/server/Avatar.h"

namespace engine {

namespace {

constexpr double CodeLifetime = 60, SessionLifetime = 3600;  // seconds

struct Identities {
    std::string Games, Anonymous;
};

// They are hashes of the key, which is therefore kept nowhere and cannot be told from them.
std::optional<Identities> IdentitiesOf(const HttpQuestion& asked) {
    const std::string key = BodyOf(asked)["key"].AsText().value_or("");
    if (key.size() != 64) return std::nullopt;
    // The purpose in front of the key gives two unrelated hashes. Sixteen of the 32 bytes are
    // kept, which makes 32 hex digits.
    const auto derived = [&](const char* purpose) { return Secrets::ToHex(Secrets::Sha256(purpose + key).substr(0, 16)); };
    return Identities{derived("games "), derived("anonymous ")};
}

// The first four hex digits become a decimal number: "00ff" gives "Player 255". The range is 0 to
// 65535, so players may share a name, and only the identity tells them apart.
std::string NameOf(const std::string& identity) {
    return "Player " + std::to_string(std::stoi(identity.substr(0, 4), nullptr, 16));
}

HttpAnswer NoKey() { return {400, "This is no machine's key."}; }
HttpAnswer WrongCode() { return {401, "The access code is wrong, used or too old."}; }

HttpAnswer DescribePlayer(const HttpQuestion& asked) {
    const std::optional<Identities> machine = IdentitiesOf(asked);
    if (!machine) return NoKey();
    return HttpAnswer::Of(Json::Object(
        {{"id", machine->Games}, {"name", NameOf(machine->Games)}, {"avatar", "/games/avatars/" + machine->Games}}));
}

HttpAnswer DrawAvatar(const HttpQuestion& asked) { return {200, AvatarPng(asked.Arguments[0]), "image/png"}; }

}  // namespace

Users::Users(const ServicesServerSettings& settings, Store& store)
    : settings_(settings),
      store_(store),
      codes_(store, "code", CodeLifetime),
      sessions_(store, "session", SessionLifetime),
      signIns_(settings.SignIns),
      newUsers_(settings.NewAccounts) {
    // One user may own several identities, but the primary key gives an identity one user.
    store_.Define(R"(
        CREATE TABLE IF NOT EXISTS users (id TEXT PRIMARY KEY, name TEXT NOT NULL);
        CREATE TABLE IF NOT EXISTS identities (id TEXT PRIMARY KEY, user TEXT NOT NULL REFERENCES users);)");
}

std::vector<HttpRoute> Users::Routes() {
    // Each of these writes a token to the disk.
    const auto limited = [this](HttpAnswer (Users::*answer)(const HttpQuestion&)) {
        return [this, answer](const HttpQuestion& asked) {
            return signIns_.Take(asked.Sender, settings_.Now()) ? (this->*answer)(asked) : TooManyTries();
        };
    };
    // The first two routes use neither the store nor the limit. The five others draw on one count
    // for each sender.
    return {{"POST", "/games/sign-in", DescribePlayer},
            {"GET", "/games/avatars/*", DrawAvatar},
            {"POST", "/games/code", limited(&Users::IssueCode)},
            {"POST", "/auth/code", limited(&Users::SignInWithCode)},
            {"POST", "/auth/anonymous", limited(&Users::SignInAnonymously)},
            {"POST", "/auth/link", limited(&Users::Link)},
            {"POST", "/auth/renew", limited(&Users::Renew)}};
}

std::optional<std::string> Users::UserOf(const HttpQuestion& asked) const {
    return sessions_.OwnerOf(asked.Token, settings_.Now());
}

HttpAnswer Users::IssueCode(const HttpQuestion& asked) {
    const std::optional<Identities> machine = IdentitiesOf(asked);
    return machine ? HttpAnswer::Of(Json::Object({{"code", codes_.Issue(machine->Games, settings_.Now())}})) : NoKey();
}

HttpAnswer Users::SignInWithCode(const HttpQuestion& asked) {
    const std::optional<std::string> identity = RedeemCode(asked);
    return identity ? SignIn(*identity, NameOf(*identity), asked.Sender) : WrongCode();
}

HttpAnswer Users::SignInAnonymously(const HttpQuestion& asked) {
    const std::optional<Identities> machine = IdentitiesOf(asked);
    return machine ? SignIn(machine->Anonymous, "Guest", asked.Sender) : NoKey();
}

HttpAnswer Users::Link(const HttpQuestion& asked) {
    const std::optional<std::string> user = UserOf(asked);
    // Checked before the code is redeemed, so a request without a session leaves the code as it
    // was.
    if (!user) return {401, "Sign in first."};
    const std::optional<std::string> identity = RedeemCode(asked);
    if (!identity) return WrongCode();

    // This answer stands only if the identity has another owner. Otherwise a branch below replaces
    // it.
    HttpAnswer answer{409, "This player belongs to another user."};
    // The lookup and the changes share a transaction, so nobody can claim the identity between
    // them.
    store_.Transaction([&] {
        if (const std::optional<std::string> owner = UserOfIdentity(*identity)) {
            if (owner == user) answer = NewSession(*user);
        } else if (!newUsers_.Take(asked.Sender, settings_.Now())) {
            answer = TooManyTries();
        } else if (store_.Fullness() > RoomForNewThings) {
            answer = NoRoom();
        } else {
            store_.Run("INSERT INTO identities VALUES (?, ?)", {*identity, *user});
            store_.Run("UPDATE users SET name = ? WHERE id = ?", {NameOf(*identity), *user});
            answer = NewSession(*user);
        }
    });
    return answer;
}

// A player may stay longer than a token lasts. The key gets another one, for a user whom it could sign in as anyway.
HttpAnswer Users::Renew(const HttpQuestion& asked) {
    const std::optional<Identities> machine = IdentitiesOf(asked);
    if (!machine) return NoKey();
    const std::string user = BodyOf(asked)["user"].AsText().value_or("");
    // An identity without a user gives none, which equals no text, so a request that names no user
    // fails here.
    const bool isOwn = UserOfIdentity(machine->Games) == user || UserOfIdentity(machine->Anonymous) == user;
    return isOwn ? NewSession(user) : HttpAnswer{401, "Sign in again."};
}

// Finds the identity's user or makes one. The name counts only for a new user, and so do the
// checks of new accounts and room: a known user passes even when the store is nearly full.
HttpAnswer Users::SignIn(const std::string& identity, const std::string& name, const std::string& sender) {
    HttpAnswer answer;
    store_.Transaction([&] {
        std::optional<std::string> user = UserOfIdentity(identity);
        if (!user) {
            // Returns from the lambda only. The transaction then ends with nothing written.
            if (!newUsers_.Take(sender, settings_.Now())) return void(answer = TooManyTries());
            if (store_.Fullness() > RoomForNewThings) return void(answer = NoRoom());
            user = Secrets::RandomToken(14);
            store_.Run("INSERT INTO users VALUES (?, ?)", {*user, name});
            store_.Run("INSERT INTO identities VALUES (?, ?)", {identity, *user});
        }
        answer = NewSession(*user);
    });
    return answer;
}

HttpAnswer Users::NewSession(const std::string& user) {
    // The stored name is used, as a caller's may not fit: a linked user who signs in anonymously
    // comes with "Guest" but is still "Player 255". The row has to exist, or value() throws.
    const std::string name = store_.Find("SELECT name FROM users WHERE id = ?", {user}).value().Text(0);
    return HttpAnswer::Of(Json::Object({{"user", user}, {"name", name}, {"token", sessions_.Issue(user, settings_.Now())}}));
}

std::optional<std::string> Users::UserOfIdentity(const std::string& identity) {
    const auto row = store_.Find("SELECT user FROM identities WHERE id = ?", {identity});
    return row ? std::optional(row->Text(0)) : std::nullopt;
}

std::optional<std::string> Users::RedeemCode(const HttpQuestion& asked) {
    return codes_.Redeem(BodyOf(asked)["code"].AsText().value_or(""), settings_.Now());
}

}  // namespace engine
