#pragma once

#include "engine/scene/Event.h"
#include "engine/services/Services.h"
#include "engine/ui/Blocks.h"
#include "game/Game.h"
#include "game/screens/Attention.h"

namespace game {

// What is seen of ads: one that fills the screen until it may be closed, and a banner at the bottom that leaves room for the
// rest.
struct AdScreen : Component {
    Ref<ui::Panel> whole, banner;
    Ref<ui::Image> icon, bannerIcon, timeLeft;
    Ref<ui::Label> text, note, bannerText;
    Ref<ui::Button> close, closeBanner;
    Event<> OnBannerClosed;

    bool IsTaken() const { return onClosed_ != nullptr; }  // by an ad that fills it
    // Only while it is not taken. `onClosed` is told once, when the player leaves it. Nobody can before its seconds have
    // passed.
    void Show(const HouseAd& ad, std::string whatFollows, std::function<void()> onClosed);
    void Render(const HouseAd& ad);  // into the banner, without showing it

    void OnCreate() override;
    void OnFrame() override;

private:
    void ShowTimeLeft();
    void Close();

    std::function<void()> onClosed_;
    std::string whatFollows_;
    float seconds_ = 0, secondsLeft_ = 0;
    Attention attention_;
};

}  // namespace game
