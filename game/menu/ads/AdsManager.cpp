/*
 * Loads ads into three slots and shows them on the one AdScreen. Load empties a slot, asks for an
 * ad and reports back whether or not one came. An interstitial that cannot be shown yet is
 * remembered in a flag, which ShowWhatWaited redeems when its load ends or a rewarded ad is
 * closed. Closing an interstitial gives a chest, closing a rewarded ad pays currency, and both
 * then load a successor.
 */
#include "game/menu/ads/AdsManager.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/menu/MainMenuManager.h"
#include "game/menu/ads/AdScreen.h"
#include "game/menu/rewards/ChestOverlay.h"
#include "game/profile/Holders.h"
#include "game/screens/WarningTextManager.h"

namespace game {

COMPONENT(AdsManager) {
    field("_adInterstitialUnitId", &AdsManager::_adInterstitialUnitId);
    field("_adRewardedUnitId", &AdsManager::_adRewardedUnitId);
    field("_adNativeUnitId", &AdsManager::_adNativeUnitId);
    field("interstitialKeyword", &AdsManager::interstitialKeyword);
    field("screen", &AdsManager::screen);
}

namespace {

constexpr const char* NoAnswer = "The services have nothing to show right now";

}  // namespace

void AdsManager::OnCreate() {
    // An object that does not become the instance listens to nothing and loads nothing.
    if (!BecomeInstance(*this)) return;
    screen->OnBannerClosed.Add(this, [this] { LoadRewardedAd(); });
    MainMenuManager::OnOverlayOpened->Add(this, [this] { HideNativeAd(); });  // it would lie on the next one's buttons
    LoadInterstitialAd();
    LoadRewardedAd();
}

// An ad that fails is not asked for again until the next occasion.
void AdsManager::Load(Slot slot, std::string_view kind, const std::string& unit, const std::string& keyword,
                      void (AdsManager::*onLoaded)()) {
    (this->*slot).reset();
    // The answer can come after the manager is gone, hence the Ref and its check. `kind` is a view
    // that is kept until then, so callers have to pass text that lives on, such as a literal.
    HouseAds::Load(unit, keyword).Then([self = Ref(*this), slot, kind, onLoaded](const Task<HouseAd>& load) {
        if (!self) return;
        if (load.IsCompleted()) {
            Log::Detail("{} ad loaded with response : {}", kind, load.Result().Text);
            (*self).*slot = load.Result();
        } else {
            Log::Warning("{} ad failed to load an ad with error : {}", kind, load.IsCancelled() ? "cancelled" : load.Error());
        }
        // Called after a failure too. Without that, the loading flag would stay set and an awaited
        // banner would never get to its warning.
        if (onLoaded) ((*self).*onLoaded)();
    });
}

// Interstitials

void AdsManager::LoadInterstitialAd() {
    // Set before the request, so that even an immediate answer is followed by a cleared flag.
    isInterstitialLoading_ = true;
    Load(&AdsManager::CurrentInterstitialAd, "Interstitial", _adInterstitialUnitId, interstitialKeyword,
         &AdsManager::FinishInterstitialLoad);
}

void AdsManager::FinishInterstitialLoad() {
    isInterstitialLoading_ = false;
    ShowWhatWaited();
}

void AdsManager::ShowWhatWaited() {
    // The flag is cleared first, and ShowInterstitialAd sets it again if the way is still blocked.
    // When the load ends during a rewarded ad, the wish therefore lives on until that ad is
    // closed.
    if (std::exchange(isInterstitialAwaited_, false)) ShowInterstitialAd();
}

void AdsManager::ShowInterstitialAd() {
    // Several requests while it is blocked merge into one. When nothing blocks it but the slot is
    // empty, the request is dropped.
    isInterstitialAwaited_ = isInterstitialLoading_ || screen->IsTaken();
    if (isInterstitialAwaited_) return;
    if (!CurrentInterstitialAd) return Log::Warning("Interstitial ad is not ready yet.");
    Log::Detail("Showing interstitial ad.");
    screen->Show(*CurrentInterstitialAd, "A chest waits for you", [this] {
        LoadInterstitialAd();
        // The overlay is usually closed and thus inactive at this point, so inactive objects are
        // searched as well.
        if (auto* chest = GetStage().FindFirst<ChestOverlay>(/*includeInactive=*/true)) chest->GiveOne();
        MainMenuManager& menu = **MainMenuManager::Instance;
        // The toggle would close a chest overlay that is already open.
        if (!dynamic_cast<const ChestOverlay*>(menu.OpenOverlay())) menu.ToggleChestOverlay();
    });
}

// Rewarded ads

void AdsManager::LoadRewardedAd() { Load(&AdsManager::CurrentRewardedAd, "Rewarded", _adRewardedUnitId, "menu", nullptr); }

void AdsManager::AskForRewardedAd() {
    if (CurrentRewardedAd) return ShowRewardedAd();
    WarningTextManager::Instance().ShowWarning(NoAnswer);
    // For the next click. This one has had its answer with the warning and shows nothing later.
    LoadRewardedAd();
}

void AdsManager::ShowRewardedAd() {
    if (!CurrentRewardedAd || screen->IsTaken()) return;
    // The ad is copied because the slot can be emptied while it is on screen, for instance when
    // the banner is closed. The reward is that of the ad which was shown.
    screen->Show(*CurrentRewardedAd, "Your reward", [this, watched = *CurrentRewardedAd] {
        Log::Detail("Rewarded ad rewarded the user. Type: {}, amount: {}.", watched.RewardType, watched.RewardAmount);
        GiveReward(watched);
        LoadRewardedAd();
        // The screen is free again by now, so an interstitial that was held up by this ad can
        // follow.
        ShowWhatWaited();
    });
}

void AdsManager::GiveReward(const HouseAd& watched) {
    PlayerCurrencyController* currency = PlayerCurrencyController::Instance->Get();
    if (!currency) return;
    // A double outside the range of int must not be cast. An amount of 3e9 pays INT_MAX.
    currency->IncreasePlayerCoinCount(static_cast<int>(std::clamp<double>(watched.RewardAmount, INT_MIN, INT_MAX)));
    currency->IncreasePassportCount(1);
}

// The banner

void AdsManager::LoadNativeAd() {
    Load(&AdsManager::CurrentNativeOverlayAd, "Native Overlay", _adNativeUnitId, "menu", nullptr);
}

void AdsManager::RenderNativeAd() {
    if (!CurrentNativeOverlayAd) return;
    Log::Detail("Rendering Native Overlay ad.");
    screen->Render(*CurrentNativeOverlayAd);
}

void AdsManager::ShowNativeAd() {
    if (!CurrentNativeOverlayAd) return;
    Log::Detail("Showing Native Overlay ad.");
    screen->banner->Show();
}

void AdsManager::HideNativeAd() {
    // Even when no banner is visible, so that an ad still on its way stays hidden when it arrives.
    isNativeAwaited_ = false;
    if (!CurrentNativeOverlayAd || !screen->banner->IsShown()) return;
    Log::Detail("Hiding Native Overlay ad.");
    screen->banner->Hide();
}

void AdsManager::ToggleNativeAd() {
    // A second press while the ad is loading takes the wish back instead of asking twice.
    if (isNativeAwaited_ || screen->banner->IsShown()) return HideNativeAd();
    isNativeAwaited_ = true;
    if (CurrentNativeOverlayAd) return ShowAwaitedNativeAd();
    Load(&AdsManager::CurrentNativeOverlayAd, "Native Overlay", _adNativeUnitId, "menu", &AdsManager::ShowAwaitedNativeAd);
}

void AdsManager::ShowAwaitedNativeAd() {
    // If the wish was withdrawn meanwhile, the ad just stays in its slot, ready for the next
    // press.
    if (!std::exchange(isNativeAwaited_, false)) return;
    if (!CurrentNativeOverlayAd) return WarningTextManager::Instance().ShowWarning(NoAnswer);
    RenderNativeAd();
    ShowNativeAd();
}

}  // namespace game
