/*
 * Keeps accounts in the store and answers the requests about them. SignUp checks the input, hashes
 * the password and lets Add insert a row, with a letter in the outbox if there is a data folder.
 * FollowLink confirms the row by the token in the letter's link; until a row is confirmed, LogIn
 * turns it away and the lookups do not find it. Rows that wait too long are dropped at the next
 * sign-up. Hashing, in LogIn and SignUp alike, needs one of the places in `hashers_`.
 */
#include "engine/services/server/Accounts.h"

#include "engine/base/Letters.h"
#include "engine/render/Text.h"
#include "engine/services/server/Answers.h"
#include "engine/storage/DataFiles.h"

#include <fmt/core.h>

#include <algorithm>
#include <filesystem>

namespace engine {

namespace {

// Also the life of the links, so that a link and the account it confirms run out together.
constexpr double TimeToConfirm = 24 * 3600;  // seconds; then the name is free again

// One address, which cannot add a recipient or a header to the mail.
bool IsMailAddress(std::string_view mail) {
    // The order matters: exactly one @ means that the text is not empty, which front() and back()
    // need.
    return mail.size() <= 254 && std::ranges::all_of(DecodeUtf8(mail), IsPrintable) &&
           mail.find_first_of(" ,;<>") == std::string_view::npos && std::ranges::count(mail, '@') == 1 && mail.front() != '@' &&
           mail.back() != '@';
}

std::optional<std::string> ObjectionTo(std::string_view name, std::string_view mail, std::string_view password) {
    if (!IsName(DecodeUtf8(name))) return "A name has 1 to 32 letters that can be seen, and no blank at either end.";
    if (!IsMailAddress(mail)) return "This is no mail address.";
    // Counted in letters and not in bytes: 256 times "ü" is allowed, though it takes 512 bytes.
    if (password.empty() || DecodeUtf8(password).size() > 256) return "A password has 1 to 256 letters.";
    return std::nullopt;
}

std::string Letter(std::string_view mail, std::string_view name, std::string_view link) {
    return fmt::format(
        "To: {}\nSubject: Confirm your account\nContent-Type: text/plain; charset=utf-8\n\n"
        "Hello {},\n\nopen this link within a day to confirm your account:\n\n{}\n",
        mail, name, link);
}

// Holds one place from its making to the end of its scope, also when a return or an exception
// leaves early. It waits while all places are taken. A copy would give the same place back twice.
class Turn {
public:
    explicit Turn(std::counting_semaphore<>& places) : places_(places) { places_.acquire(); }
    ~Turn() { places_.release(); }
    Turn(const Turn&) = delete;

private:
    std::counting_semaphore<>& places_;
};

}  // namespace

// Settings and store are kept by reference and must outlive this object. The hash of nobody has
// the same cost as real ones, since LogIn checks it in their place.
Accounts::Accounts(const ServicesServerSettings& settings, Store& store, std::shared_future<std::string> origin)
    : settings_(settings),
      store_(store),
      origin_(std::move(origin)),
      links_(store, "link", TimeToConfirm),
      wrongTries_(settings.WrongTries),
      signUps_(settings.NewAccounts),
      hashOfNobody_(Secrets::HashOfNoPassword(settings.PasswordCost)) {
    // NOCASE makes "Anna" and "anna" one name, both for UNIQUE and for the lookups by name.
    // AUTOINCREMENT does not give an id out again, so an old link cannot confirm a later account.
    // The index holds only the unconfirmed rows, which DropUnconfirmed searches by age.
    store_.Define(R"(
        CREATE TABLE IF NOT EXISTS accounts (
            id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE COLLATE NOCASE, mail TEXT NOT NULL,
            password TEXT NOT NULL, confirmed INTEGER NOT NULL, made REAL NOT NULL);
        CREATE INDEX IF NOT EXISTS accounts_waiting ON accounts (made) WHERE NOT confirmed;)");
}

std::vector<HttpRoute> Accounts::Routes() {
    // The handlers are bound to this object, which must live as long as the routes are used. What
    // a * matches arrives in Arguments, in order.
    return {{"POST", "/api/Login/CheckAuthentication", std::bind_front(&Accounts::LogIn, this)},
            {"POST", "/api/EmailConfirmation/InitialAccountCreation", std::bind_front(&Accounts::SignUp, this)},
            {"GET", "/api/EmailConfirmation/Confirm/*", std::bind_front(&Accounts::FollowLink, this)},
            {"GET", "/api/EmailConfirmation/IsEmailConfirmed/*", std::bind_front(&Accounts::IsConfirmed, this)},
            {"GET", "/api/AccountData/GetAccountIdFromUsername/*", std::bind_front(&Accounts::IdOfName, this)},
            {"GET", "/api/PlayerData/*/GetPlayerData", std::bind_front(&Accounts::PlayerData, this)}};
}

void Accounts::Confirm(const std::string& name) { store_.Run("UPDATE accounts SET confirmed = 1 WHERE name = ?", {name}); }

HttpAnswer Accounts::LogIn(const HttpQuestion& asked) {
    const Json body = BodyOf(asked);
    const std::optional<std::string> name = body["Username"].AsText(), password = body["Password"].AsText();
    if (!name || !password) return {400, "A login needs a name and a password."};

    const Turn turn(hashers_);
    // The try is taken before the password is checked and given back after a right one. Guesses
    // made at the same time are thus all counted, and a correct login costs nothing.
    if (!wrongTries_.Take(asked.Sender, settings_.Now())) return TooManyTries();
    const auto account = store_.Find("SELECT id, name, password, confirmed FROM accounts WHERE name = ?", {*name});
    // An unknown name costs a hash too, so that the time does not tell what was wrong.
    if (!Secrets::IsPassword(*password, account ? account->Text(2) : hashOfNobody_) || !account)
        return {401, "The name or the password is wrong."};
    wrongTries_.GiveBack(asked.Sender);
    // Told only after the right password, so nobody else learns that the account is waiting.
    if (!account->Integer(3)) return {403, "Open the link in your mail first."};
    return HttpAnswer::Of(Json::Object({{"id", account->Integer(0)}, {"username", account->Text(1)}}));
}

HttpAnswer Accounts::SignUp(const HttpQuestion& asked) {
    const Json body = BodyOf(asked);
    Applicant applicant{body["Username"].AsText().value_or(""), body["TempEmailHold"].AsText().value_or("")};
    const std::string password = body["TempPasswordHold"].AsText().value_or("");
    if (const auto objection = ObjectionTo(applicant.Name, applicant.Mail, password)) return {400, *objection};
    // Taken after the input is checked, so a mistyped address costs no sign-up. A name that is
    // taken does cost one.
    if (!signUps_.Take(asked.Sender, settings_.Now())) return TooManyTries();
    if (store_.Fullness() > RoomForNewThings) return NoRoom();
    {
        // The inner block gives the place back before Add starts its work on the database and the
        // disk.
        const Turn turn(hashers_);
        applicant.PasswordHash = Secrets::HashPassword(password, settings_.PasswordCost);
    }
    return Add(applicant) ? HttpAnswer{201, "The account is made."} : HttpAnswer{409, "This name is taken."};
}

// The mail is on the disk before the account is. A crash between the two leaves a dead link, which the next mail replaces.
bool Accounts::Add(const Applicant& applicant) {
    const double now = settings_.Now();
    // Comes before the insertion, so that a name whose time has run out can be taken by this very
    // sign-up.
    DropUnconfirmed(now);
    std::optional<Store::Row> added;
    store_.Transaction([&] {
        // The insertion itself finds out whether the name is free: on a conflict no row comes
        // back, and `added` stays empty. A lookup beforehand could be out of date by now.
        added = store_.Find("INSERT INTO accounts VALUES (NULL, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING RETURNING id",
                            {applicant.Name, applicant.Mail, applicant.PasswordHash, int64_t{settings_.ConfirmsByItself}, now});
        if (!added || settings_.DataFolder.empty()) return;
        const int64_t id = added->Integer(0);
        // Waits here until the origin is known.
        const std::string link = origin_.get() + "/api/EmailConfirmation/Confirm/" + links_.Issue(std::to_string(id), now);
        DataFiles::ReplaceAt(MailFile(id), Letter(applicant.Mail, applicant.Name, link));
    });
    return added.has_value();
}

void Accounts::DropUnconfirmed(double now) {
    // With a day of 86400 seconds, an account made at 1000 is dropped from 87400 on. The ids that
    // come back lead to the letters, which go too.
    for (const Store::Row& account :
         store_.Query("DELETE FROM accounts WHERE NOT confirmed AND made <= ? RETURNING id", {now - TimeToConfirm})) {
        if (!settings_.DataFolder.empty()) std::filesystem::remove(MailFile(account.Integer(0)));
    }
}

HttpAnswer Accounts::FollowLink(const HttpQuestion& asked) {
    const std::optional<std::string> id = links_.OwnerOf(asked.Arguments[0], settings_.Now());
    // A valid token is not enough, since its account may be gone; then no row changes and the
    // answer is 404.
    if (!id || store_.Run("UPDATE accounts SET confirmed = 1 WHERE id = ?", {*id}) == 0)
        return {404, "This link has run out. Please sign up again."};
    return {200, "Your account is confirmed. You can go back to the game."};
}

HttpAnswer Accounts::IsConfirmed(const HttpQuestion& asked) {
    // An unknown name and an unconfirmed one both give false.
    return HttpAnswer::Of(ConfirmedId(asked.Arguments[0]).has_value());
}

HttpAnswer Accounts::IdOfName(const HttpQuestion& asked) {
    const std::optional<int64_t> id = ConfirmedId(asked.Arguments[0]);
    return id ? HttpAnswer::Of(*id) : HttpAnswer{404, "There is no such account."};
}

// Nothing reports matches to this API, so every account has the start values.
HttpAnswer Accounts::PlayerData(const HttpQuestion& asked) {
    const auto account = store_.Find("SELECT id FROM accounts WHERE id = ? AND confirmed", {asked.Arguments[0]});
    if (!account) return {404, "There is no such account."};
    return HttpAnswer::Of(Json::Object({{"id", account->Integer(0)},
                                        {"level", 0},
                                        {"exp", 0},
                                        {"wins", 0},
                                        {"kills", 0},
                                        {"deaths", 0},
                                        {"kd", 0.f},
                                        {"moneyEarned", 0},
                                        {"shotsFired", 0.f},
                                        {"accuracy", 1.f}}));
}

std::optional<int64_t> Accounts::ConfirmedId(const std::string& name) {
    const auto account = store_.Find("SELECT id FROM accounts WHERE name = ? AND confirmed", {name});
    return account ? std::optional(account->Integer(0)) : std::nullopt;
}

// Named by the id, so that nothing a user typed gets into the path.
std::string Accounts::MailFile(int64_t account) const { return fmt::format("{}/outbox/{}.eml", settings_.DataFolder, account); }

}  // namespace engine
