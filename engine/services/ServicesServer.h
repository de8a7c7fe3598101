#pragma once

#include "engine/hosting/HttpListener.h"
#include "engine/hosting/RateLimit.h"
#include "engine/hosting/Secrets.h"
#include "engine/hosting/Tokens.h"

#include <functional>
#include <memory>
#include <string>

namespace engine {

struct ServicesServerSettings {
    std::string Host = "127.0.0.1";
    int Port = 0;
    std::string DataFolder;  // empty: all is kept in memory, and mail goes nowhere
    std::string PublicUrl;   // as links in mail name the server; empty: where it listens
    bool ConfirmsByItself = false;
    bool ReplacesDamagedData = false;  // a database that cannot be read is set aside, and a new one begins
    Rate WrongTries{10, 60};           // of one address
    Rate NewAccounts{100, 3600};       // of one address, which may be a school; and as many users
    Rate SignIns{600, 60};             // codes and tokens for one address
    int MostMegabytes = 1024;          // of the database
    int MostConnections = 64;          // of one address at once
    int PasswordCost = Secrets::PasswordCost;
    std::function<double()> Now = SecondsSince1970;  // any thread asks
};

// What the command `services` runs: the account API, both sign-ins and the profile database. It answers on threads of
// its own while it lives, so a test makes one and hands its address to HostedServices::Configure.
class ServicesServer {
public:
    explicit ServicesServer(ServicesServerSettings settings = {});  // throws a std::runtime_error
    ~ServicesServer();

    std::string Address() const;                       // "http://127.0.0.1:5226"
    void ConfirmAccount(const std::string& username);  // as the link in its mail does

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}  // namespace engine
