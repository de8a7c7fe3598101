#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Routine.h"
#include "engine/scene/Tween.h"
#include "game/screens/Attention.h"
#include "game/trade/TradingPlace.h"

#include <span>

namespace engine {
class AudioClip;
class AudioSource;
class VirtualCamera;
}  // namespace engine

namespace game {

class NetPlayer;
class WorldLabel;

// What a symbol pays, whatever the stake.
struct PrizeItem {
    std::string PrizeName;
    Ref<SceneObject> PrizeSprite;
    int32_t TriplePrizeValue = 0;  // for three equal ones
    int32_t DoublePrizeValue = 0;  // for two side by side
};

// A slot machine. The server takes the stake, draws and pays at once; the reels turn until they show what it drew. Several can
// play: each sees his own reels, and who looks on sees those of the last one who spun.
class SlotMachineManager final : public TradingPlace {
public:
    static constexpr size_t ReelCount = 3;
    static inline PerPeer<Ref<SlotMachineManager>> inUse;  // by the local player

    int32_t defaultBet = 50, maxMultiplierValue = 3;
    std::vector<Ref<SceneObject>> symbols;  // templates
    std::vector<PrizeItem> prizes;
    std::vector<Ref<SceneObject>> reels;  // where the symbols show
    Ref<VirtualCamera> slotMachineCamera;
    Ref<WorldLabel> whoPlays;
    std::vector<std::string> WinnerTexts{"Very good!", "Keep it up!", "Super!", "Great!", "Unique!", "Perfect!"};
    std::vector<std::string> LostTexts{"Too bad", "What a pity", "Maybe next time", "Almost!"};
    Ref<AudioSource> source;
    std::vector<Ref<AudioClip>> interactSounds, betSounds, spinSounds, winSounds, loseSounds;

    // The one that a player would use; null when he is elsewhere. His peer and the server find the same.
    static SlotMachineManager* NextTo(const SceneObject& player);

    // On the server
    bool Takes(int32_t stake) const;
    std::vector<int32_t> Draw() const;
    int32_t PrizeFor(std::span<const int32_t> drawn) const;

    // Of the player who uses it
    int32_t CurrentBet() const { return defaultBet * multiplier_; }
    int32_t LastWin() const { return lastWin_; }
    int32_t Funds() const;  // as he knows them while the reels turn
    const std::string& Cheer() const { return cheer_; }
    bool IsSpinning() const { return isSpinning_; }
    void Raise();
    void RaiseToMost();
    void Pull();
    void Spin(std::vector<int32_t> drawn, int32_t prize);
    void Close();

    void Watch(const NetPlayer& player, const std::vector<int32_t>& drawn);  // another one, who has spun

    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override { Close(); }

private:
    void OnPlayerLeft() override { Close(); }
    void Open();
    void SetUsed(bool isUsed);
    void Bet(int32_t multiplier);
    bool AreKnown(std::span<const int32_t> drawn) const;
    Routine SpinReels(std::vector<int32_t> drawn, int32_t prize);
    Routine TurnReels(std::vector<int32_t> drawn);
    void ShowWhoPlays() const;
    void ShowReel(size_t reel) const;
    void ShowResult(int32_t prize);
    void PlaySound(std::span<const Ref<AudioClip>> sounds) const;

    std::array<int32_t, ReelCount> positions_{};
    int32_t multiplier_ = 1, lastWin_ = 0, fundsInSpin_ = 0;
    std::string cheer_;
    bool isSpinning_ = false;
    Tween answerTime_;
    RoutineHandle turning_;
    Ref<const NetPlayer> watched_;
    double watchedAt_ = 0;  // s
    Attention attention_;
};

}  // namespace game
