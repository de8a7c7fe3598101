#pragma once

#include "engine/hosting/Store.h"
#include "engine/services/ServicesServer.h"

namespace engine {

// Both sign-ins. A machine's key gives two identities, one for the games sign-in and an anonymous one. Each identity
// signs in as one user, and a user's token opens a profile.
class Users {
public:
    Users(const ServicesServerSettings& settings, Store& store);

    std::vector<HttpRoute> Routes();
    std::optional<std::string> UserOf(const HttpQuestion& asked) const;  // whose token it carries

private:
    HttpAnswer IssueCode(const HttpQuestion& asked);
    HttpAnswer SignInWithCode(const HttpQuestion& asked);
    HttpAnswer SignInAnonymously(const HttpQuestion& asked);
    HttpAnswer Link(const HttpQuestion& asked);
    HttpAnswer Renew(const HttpQuestion& asked);

    HttpAnswer SignIn(const std::string& identity, const std::string& name, const std::string& sender);
    HttpAnswer NewSession(const std::string& user);
    std::optional<std::string> UserOfIdentity(const std::string& identity);
    std::optional<std::string> RedeemCode(const HttpQuestion& asked);

    const ServicesServerSettings& settings_;
    Store& store_;
    Tokens codes_, sessions_;
    RateLimit signIns_, newUsers_;
};

}  // namespace engine
