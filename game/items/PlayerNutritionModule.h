#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/world/Accounts.h"

namespace game {

// How well fed a player is, up to 100. It goes down by itself, and food raises it. Only its owner hears of it.
class PlayerNutritionModule final : public NetworkComponent, public AccountPart {
public:
    SyncVar<int32_t> value = 100;
    float intervalInSeconds = 60;

    void Restore(const Account& account) override { value = account.Nutrition; }
    void Save(Account& account) const override { account.Nutrition = value; }

    void OnStart() override { timeLeft_ = intervalInSeconds; }
    void OnFrame() override;

private:
    float timeLeft_ = 0;
};

}  // namespace game
