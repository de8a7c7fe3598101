#pragma once

#include "engine/hosting/Store.h"
#include "engine/services/ServicesServer.h"

#include <future>
#include <semaphore>

namespace engine {

// The account API below "/api": accounts with a name, a mail address and a password.
class Accounts {
public:
    // `origin` begins the links in mail. It is known only once the server listens.
    Accounts(const ServicesServerSettings& settings, Store& store, std::shared_future<std::string> origin);

    std::vector<HttpRoute> Routes();
    void Confirm(const std::string& name);

private:
    struct Applicant {
        std::string Name, Mail, PasswordHash;
    };

    HttpAnswer LogIn(const HttpQuestion& asked);
    HttpAnswer SignUp(const HttpQuestion& asked);
    HttpAnswer FollowLink(const HttpQuestion& asked);
    HttpAnswer IsConfirmed(const HttpQuestion& asked);
    HttpAnswer IdOfName(const HttpQuestion& asked);
    HttpAnswer PlayerData(const HttpQuestion& asked);

    bool Add(const Applicant& applicant);  // false when the name is taken
    void DropUnconfirmed(double now);
    std::optional<int64_t> ConfirmedId(const std::string& name);
    std::string MailFile(int64_t account) const;

    const ServicesServerSettings& settings_;
    Store& store_;
    const std::shared_future<std::string> origin_;
    Tokens links_;
    RateLimit wrongTries_, signUps_;
    const std::string hashOfNobody_;
    std::counting_semaphore<> hashers_{4};  // bounds the memory and the cores that hashes take
};

}  // namespace engine
