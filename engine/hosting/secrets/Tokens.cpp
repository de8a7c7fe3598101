/*
 * Issues tokens and finds their owners again, by way of a table that holds only hashes, so a token
 * can be read nowhere but in what Issue returns. Tokens of several kinds share the table, and each
 * query but the sweep of ended ones names its kind. OwnerOf leaves a token in place, while Redeem
 * uses it up.
 */
#include "engine/hosting/Tokens.h"

#include "engine/hosting/Secrets.h"
#include "engine/hosting/Store.h"

#include <chrono>

namespace engine {

namespace {

// A token is random and long, so a fast hash without salt is enough.
std::string HashOf(const std::string& token) { return Secrets::ToHex(Secrets::Sha256(token)); }

}  // namespace

Tokens::Tokens(Store& store, std::string kind, double lifetime, int mostOfOneOwner)
    : store_(store), kind_(std::move(kind)), lifetime_(lifetime), mostOfOneOwner_(mostOfOneOwner) {
    store_.Define(R"(
        CREATE TABLE IF NOT EXISTS tokens (hash TEXT NOT NULL UNIQUE, kind TEXT NOT NULL, owner TEXT NOT NULL, ends REAL NOT NULL);
        CREATE INDEX IF NOT EXISTS tokens_by_owner ON tokens (kind, owner);
        CREATE INDEX IF NOT EXISTS tokens_by_end ON tokens (ends);)");
}

std::string Tokens::Issue(const std::string& owner, double now) {
    const std::string token = Secrets::RandomToken();
    store_.Transaction([&] {
        // Sweeps ended tokens of all kinds and owners, so the table does not grow with those that
        // nobody asks for again.
        store_.Run("DELETE FROM tokens WHERE ends <= ?", {now});
        store_.Run("INSERT INTO tokens VALUES (?, ?, ?, ?)", {HashOf(token), kind_, owner, now + lifetime_});
        // LIMIT -1 OFFSET n passes over the newest n and takes the rest: with 3 allowed, a fourth
        // token pushes out the oldest. It follows the insert, so the new one counts.
        store_.Run(R"(DELETE FROM tokens WHERE rowid IN
                      (SELECT rowid FROM tokens WHERE kind = ? AND owner = ? ORDER BY rowid DESC LIMIT -1 OFFSET ?))",
                   {kind_, owner, mostOfOneOwner_});
    });
    return token;
}

void Tokens::Renew(const std::string& owner, double now) {
    store_.Run("UPDATE tokens SET ends = ? WHERE kind = ? AND owner = ?", {now + lifetime_, kind_, owner});
}

std::optional<std::string> Tokens::OwnerOf(const std::string& token, double now) const {
    const auto row =
        store_.Find("SELECT owner FROM tokens WHERE hash = ? AND kind = ? AND ends > ?", {HashOf(token), kind_, now});
    return row ? std::optional(row->Text(0)) : std::nullopt;
}

// Finding and deleting are one statement, so of two callers with the same token only one gets the
// owner.
std::optional<std::string> Tokens::Redeem(const std::string& token, double now) {
    const auto row =
        store_.Find("DELETE FROM tokens WHERE hash = ? AND kind = ? AND ends > ? RETURNING owner", {HashOf(token), kind_, now});
    return row ? std::optional(row->Text(0)) : std::nullopt;
}

double SecondsSince1970() { return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count(); }

}  // namespace engine
