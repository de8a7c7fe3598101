#pragma once

#include <string>

// What travels to and from the account API. JsonRecord.h reads and writes it.
namespace game {

struct AuthenticateRequest {
    std::string Username, Password;
};
void ListMembers(AuthenticateRequest& record, auto&& member) {
    member("Username", record.Username);
    member("Password", record.Password);
}

struct LoginResponse {
    int id = 0;
    std::string username;
};
void ListMembers(LoginResponse& record, auto&& member) {
    member("id", record.id);
    member("username", record.username);
}

struct TempAccountData {
    int id = 0;
    std::string Username, TempEmailHold, TempPasswordHold;
};
void ListMembers(TempAccountData& record, auto&& member) {
    member("id", record.id);
    member("Username", record.Username);
    member("TempEmailHold", record.TempEmailHold);
    member("TempPasswordHold", record.TempPasswordHold);
}

struct PulledPlayerData {
    int id = 0, level = 0, exp = 0, wins = 0, kills = 0, deaths = 0;
    float kd = 0;
    int moneyEarned = 0;
    float shotsFired = 0;
    float accuracy = 1;  // the share of shots that hit
};
void ListMembers(PulledPlayerData& record, auto&& member) {
    member("id", record.id);
    member("level", record.level);
    member("exp", record.exp);
    member("wins", record.wins);
    member("kills", record.kills);
    member("deaths", record.deaths);
    member("kd", record.kd);
    member("moneyEarned", record.moneyEarned);
    member("shotsFired", record.shotsFired);
    member("accuracy", record.accuracy);
}

// The account that is signed in. It is never sent.
struct PulledAccountData {
    int id = 0;  // 0 until it is known
    std::string username;
    std::string password;  // stays empty
    PulledPlayerData playerData;
};

}  // namespace game
