#pragma once

#include "engine/base/Peer.h"
#include "engine/services/Services.h"
#include "game/profile/PlayerCurrencyController.h"

namespace game {

struct AdScreen;

// Keeps one ad of each kind ready, shows them, and pays for a rewarded one that was watched. All of them come from the game's
// own services; when those do not answer there is none, and the menu goes on without.
class AdsManager : public Component, public IInterstitialAds {
public:
    static inline PerPeer<Ref<AdsManager>> Instance;

    std::string _adInterstitialUnitId, _adRewardedUnitId, _adNativeUnitId;
    std::string interstitialKeyword;
    Ref<AdScreen> screen;
    std::optional<HouseAd> CurrentInterstitialAd, CurrentRewardedAd, CurrentNativeOverlayAd;

    void LoadInterstitialAd();
    void ShowInterstitialAd() override;  // if it is on its way or another ad shows, as soon as it can
    void LoadRewardedAd();
    void ShowRewardedAd();
    void LoadNativeAd();
    void RenderNativeAd();
    void ShowNativeAd();
    void HideNativeAd();
    // For buttons: they do all of it, and say so when there is no ad.
    void AskForRewardedAd();
    void ToggleNativeAd();
    void GiveReward(const HouseAd& watched);

    void OnCreate() override;

private:
    using Slot = std::optional<HouseAd> AdsManager::*;
    void Load(Slot slot, std::string_view kind, const std::string& unit, const std::string& keyword,
              void (AdsManager::*onLoaded)());
    void FinishInterstitialLoad();
    void ShowWhatWaited();
    void ShowAwaitedNativeAd();

    bool isInterstitialAwaited_ = false, isInterstitialLoading_ = false;
    bool isNativeAwaited_ = false;
};

}  // namespace game
