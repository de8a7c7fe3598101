#pragma once

#include "engine/scene/Component.h"
#include "engine/scene/Event.h"
#include "game/Game.h"
#include "game/accounts/AccountRecords.h"

namespace game {

class AuthenticationManager;

enum class WayIn : uint8_t { Login, SignUp };

// The client of the account API. It comes with the login scene and outlives it, so that later scenes can find it and read who
// is signed in. Both ways in end by loading the scene "MainMenu", or with an error in the log and `OnFailed`.
class AccountManager : public Component {
public:
    static constexpr int MostPolls = 60;
    static constexpr float SecondsBetweenPolls = 5;

    std::string apiUrl;  // empty: "/api" of the services
    bool allowsPlainHttp = false;
    PulledAccountData setupAccountData;
    Event<WayIn, const std::string&> OnFailed;  // with a sentence for the player

    void AttemptLogin(std::string username, std::string password);
    void CreateAccount(std::string email, std::string password, std::string username);

    void OnCreate() override;
    void OnStart() override;

private:
    Routine LogIn(AuthenticateRequest credentials);
    Routine SignUp(TempAccountData account);
    Routine PollConfirmation(std::string username);
    Routine FetchAccountId(std::string username);
    Routine FetchPlayerData(int accountId, WayIn way);
    std::string Api() const;
    bool MaySendPassword(WayIn way);

    Ref<AuthenticationManager> _authenticationManager;
};

}  // namespace game
