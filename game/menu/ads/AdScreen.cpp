/*
 * Fills the screen with an ad that has to run for its seconds before it can be closed, and draws a
 * separate banner at the bottom. Show stores the callback and takes the attention, OnFrame counts
 * down, and Close undoes both before it runs the callback. The stored callback is what marks the
 * screen as taken, so the banner does not count as taking it.
 */
#include "game/menu/ads/AdScreen.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <fmt/core.h>

#include <cassert>

namespace game {

COMPONENT(AdScreen) {}

SCREEN(AdScreen) {
    const ui::Box dialog = screen.Dialog("From the house");
    self.whole = dialog.Panel();
    self.icon = dialog.Picture();
    self.text = dialog.Paragraph({});
    self.timeLeft = dialog.Bar(ui::Tone::Blue);
    self.note = dialog.Note({});
    self.close = dialog.MainButton("Close");

    const ui::Box corner = screen.Corner(ui::Corner::Bottom);
    corner.Object().GetInParents<ui::Canvas>()->order = ui::Canvas::ToastOrder;  // in front of the pages
    self.banner = corner.Panel();
    self.banner->Owner().SetActive(false);
    const ui::Box row = corner.Plate().Row();
    self.bannerIcon = row.Icon({}, ui::Tone::Bad);
    self.bannerText = row.Note({});
    ui::Box(self.bannerText->Owner()).Wide();
    self.closeBanner = row.IconButton("close", "Close the banner");
}

void AdScreen::OnCreate() {
    close->Clicked.Add(this, [this] { Close(); });
    closeBanner->Clicked.Add(this, [this] {
        banner->Hide();
        OnBannerClosed();
    });
}

void AdScreen::Show(const HouseAd& ad, std::string whatFollows, std::function<void()> onClosed) {
    assert(!IsTaken());
    icon->icon = ad.Icon;
    text->text = ad.Text;
    whatFollows_ = std::move(whatFollows);
    seconds_ = secondsLeft_ = ad.Seconds;
    onClosed_ = std::move(onClosed);
    attention_ = Attention::Take();
    ShowTimeLeft();
    whole->Show();
}

void AdScreen::Render(const HouseAd& ad) {
    bannerIcon->icon = ad.Icon;
    bannerText->text = ad.Text;
}

void AdScreen::OnFrame() {
    if (!attention_) return;
    // Unscaled, so a change of the game's speed does not stretch the wait. The clamp ends at
    // exactly 0, which the comparisons with 0 rely on.
    secondsLeft_ = std::max(0.0f, secondsLeft_ - GetStage().Time.Now().UnscaledDelta);
    ShowTimeLeft();
    const bool wantsToLeave = attention_.WasPressed(Key::Escape);
    if (wantsToLeave && secondsLeft_ == 0) Close();
}

void AdScreen::ShowTimeLeft() {
    close->interactable = secondsLeft_ == 0;
    // With 5 s in all and 2 s left, the bar is 0.6 full. An ad of 0 s has a full bar and can be
    // closed at once.
    timeLeft->fill = seconds_ > 0 ? 1 - secondsLeft_ / seconds_ : 1;
    // Rounded up: 1.2 s left reads as 2 s, and 0 s is not shown while the button is still locked.
    note->text = secondsLeft_ > 0 ? fmt::format("{} in {:.0f} s", whatFollows_, std::ceil(secondsLeft_)) : whatFollows_;
}

void AdScreen::Close() {
    attention_.GiveBack();
    whole->Hide();
    // Emptied before it runs, so IsTaken() is already false and the callback may show the next ad.
    std::exchange(onClosed_, {})();
}

}  // namespace game
