/*
 * Decides for the server which stakes are taken, what is drawn and what it pays, and runs the
 * machine for the player who stands at it. OnFrame opens and closes his session and reads the
 * keys. Pull hands over the stake and waits; Spin brings the draw, turns the reels in a routine
 * and then shows the result. From the pull until the reels rest, isSpinning_ holds back stake,
 * pull and keys. Another player's spin comes through Watch and uses the same turning_ and
 * positions_, so it gives way to the local player's own.
 */
#include "game/trade/SlotMachineManager.h"

#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Random.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/net/Network.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ShowOnly.h"
#include "engine/ui/Elements.h"
#include "game/rig/ClearView.h"
#include "game/rig/ThirdPersonController.h"
#include "game/screens/Money.h"
#include "game/screens/WorldLabel.h"
#include "game/trade/PlayerInteractionModule.h"
#include "game/trade/UIMessage.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

RECORD(PrizeItem) {
    field("PrizeName", &PrizeItem::PrizeName);
    field("PrizeSprite", &PrizeItem::PrizeSprite).Help("One of the symbols");
    field("TriplePrizeValue", &PrizeItem::TriplePrizeValue).Range(0, 1'000'000);
    field("DoublePrizeValue", &PrizeItem::DoublePrizeValue).Range(0, 1'000'000);
}
COMPONENT(SlotMachineManager) {
    using T = SlotMachineManager;
    field.Base<TradingPlace>();
    // Takes divides by it, so it must not be 0.
    field("defaultBet", &T::defaultBet).Range(1, 1'000'000);
    field("maxMultiplierValue", &T::maxMultiplierValue).Range(1, 100).Help("How many times the lowest stake can be put in");
    field("symbols", &T::symbols);
    field("prizes", &T::prizes);
    field("reels", &T::reels).Help("Three places, in which the symbols show");
    field("slotMachineCamera", &T::slotMachineCamera);
    field("whoPlays", &T::whoPlays).Help("Names another player who spins");
    field("WinnerTexts", &T::WinnerTexts);
    field("LostTexts", &T::LostTexts);
    field("source", &T::source);
    field("interactSounds", &T::interactSounds).Help("Of each of these, one is heard");
    field("betSounds", &T::betSounds);
    field("spinSounds", &T::spinSounds);
    field("winSounds", &T::winSounds);
    field("loseSounds", &T::loseSounds);
}

SlotMachineManager* SlotMachineManager::NextTo(const SceneObject& player) {
    // Near sorts by distance, so where two machines are in reach the closer one wins, and OnFrame
    // lets only that one offer itself.
    const std::vector<SlotMachineManager*> near = Near<SlotMachineManager>(player);
    return near.empty() ? nullptr : near.front();
}

// The server

bool SlotMachineManager::Takes(int32_t stake) const {
    // With a lowest stake of 50 and a maximum of 3, the stakes 50, 100 and 150 pass; 75 leaves a
    // remainder and 200 is four times. The test for more than 0 is needed, as -50 would pass the
    // other two. Without symbols Draw would have nothing to choose from.
    return !symbols.empty() && stake > 0 && stake % defaultBet == 0 && stake / defaultBet <= maxMultiplierValue;
}

std::vector<int32_t> SlotMachineManager::Draw() const {
    std::vector<int32_t> drawn(ReelCount);
    for (int32_t& symbol : drawn) symbol = SharedRandom().NextInt(0, static_cast<int>(symbols.size()));
    return drawn;
}

// Every row of a symbol counts. For a pair on the right, the odd symbol's do as well.
int32_t SlotMachineManager::PrizeFor(std::span<const int32_t> drawn) const {
    // The drawn numbers index symbols unchecked, so there must be three valid ones, as Draw gives
    // them.
    const auto shows = [&](size_t reel, const PrizeItem& row) {
        return row.PrizeSprite == symbols[static_cast<size_t>(drawn[reel])];
    };
    // Only neighbours make a pair. {5, 5, 2} pays the double rows of 5, {2, 5, 5} those of 2 and
    // of 5, and {5, 2, 5} pays nothing.
    const bool hasLeftPair = drawn[0] == drawn[1], hasRightPair = drawn[1] == drawn[2];
    int32_t sum = 0;
    for (const PrizeItem& row : prizes) {
        if (hasLeftPair && hasRightPair) sum += shows(0, row) ? row.TriplePrizeValue : 0;
        else if (hasLeftPair || hasRightPair) sum += shows(0, row) || shows(1, row) ? row.DoublePrizeValue : 0;
    }
    return sum;
}

// Its use

void SlotMachineManager::OnStart() {
    // The copies are only to be looked at, so a peer without a client makes none. They go under
    // each reel in the order of symbols, because ShowReel takes a symbol's index as that of the
    // child.
    if (!NetworkClient::IsActive()) return;
    for (size_t i = 0; i < std::min(reels.size(), ReelCount); ++i) {
        for (const Ref<SceneObject>& symbol : symbols) GetStage().Copy(*symbol, reels[i].Get());
        ShowReel(i);
    }
}

void SlotMachineManager::OnFrame() {
    ShowWhoPlays();
    // Offer is asked in each frame, also while the machine is used, since its false answer is what
    // hides the prompt. IsPlayerHere comes before NextTo because it makes sure that there is a
    // local player.
    const bool isUsed = *inUse == this;
    if (Offer(!isUsed && IsPlayerHere() && NextTo((*NetPlayer::LocalNetPlayer)->Owner()) == this)) return Open();
    if (!isUsed) return;
    // This stands before the test for spinning: who dies or goes away is let go even while the
    // reels turn.
    if (!IsPlayerHere()) return Close();
    if (isSpinning_) return;
    if (attention_.WasPressed(Key::F) || attention_.WasPressed(Key::E) || attention_.WasPressed(Key::Escape)) Close();
    else if (attention_.WasPressed(Key::Return) || attention_.WasPressed(PadButton::RightTrigger)) Pull();
    else if (attention_.WasPressed(Key::Space)) Raise();
    else if (attention_.WasPressed(Key::Tab)) RaiseToMost();
}

void SlotMachineManager::Open() {
    attention_ = Attention::TakeScreen();
    // Each session begins at the lowest stake, but lastWin_ stays from the one before.
    multiplier_ = 1;
    SetUsed(true);
    PlaySound(interactSounds);
}

void SlotMachineManager::Close() {
    // OnDisable and OnPlayerLeft also call this on machines that nobody uses. Without the test
    // they would end the player's session at another one.
    if (!(*inUse == this)) return;
    attention_.GiveBack();
    cheer_.clear();
    SetUsed(false);
}

// He stands still, or the key that raises the stake would have him jump.
void SlotMachineManager::SetUsed(bool isUsed) {
    *inUse = isUsed ? this : nullptr;
    if (slotMachineCamera) slotMachineCamera->SetEnabled(isUsed);
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    // The player may be gone already. By now inUse and the camera are reset; only what hangs on
    // him is left out.
    if (!player) return;
    Ref(player->Owner().Get<Situation>())->inShop = isUsed;
    if (slotMachineCamera) Ref(player->Owner().Get<ClearView>())->standsBeforeTheView = isUsed;
    SceneCamera* camera = SceneCamera::Main(GetStage());
    if (camera && slotMachineCamera && isUsed) camera->opensFor = Owner();  // passers-by do not hide the reels
    Ref(player->Owner().Get<ThirdPersonController>())->BlockPlayer(/*blockMovement=*/isUsed, /*blockCamera=*/false);
}

void SlotMachineManager::Bet(int32_t multiplier) {
    // ShowResult compares the prize with the current stake, so that must stay as it was when he
    // pulled.
    if (isSpinning_) return;
    multiplier_ = multiplier;
    PlaySound(betSounds);
}

// With a maximum of 3 it goes from 1 to 2, to 3 and back to 1, as 3 % 3 + 1 is 1.
void SlotMachineManager::Raise() { Bet(multiplier_ % maxMultiplierValue + 1); }
void SlotMachineManager::RaiseToMost() { Bet(maxMultiplierValue); }

int32_t SlotMachineManager::Funds() const {
    // The prize is paid before the reels stop. The true sum would give the result away, so until
    // then he sees what he had less the stake.
    return isSpinning_ ? fundsInSpin_ : static_cast<int32_t>((*NetPlayer::LocalNetPlayer)->funds);
}

void SlotMachineManager::Pull() {
    constexpr float LongestAnswer = 3;  // s
    if (isSpinning_) return;
    PlaySound(spinSounds);
    const NetPlayer& player = **NetPlayer::LocalNetPlayer;
    // Reckoned before RemoveMoney, so that it does not matter when the stake leaves the funds.
    const int32_t left = player.funds - CurrentBet();
    if (!Ref(player.Owner().Get<PlayerInteractionModule>())->RemoveMoney(CurrentBet())) return;
    fundsInSpin_ = left;
    isSpinning_ = true;
    cheer_.clear();
    // If no answer comes, the machine is free again after this time. Spin stops the timer, or it
    // would release the buttons while the reels still turn.
    answerTime_ = CallLater(*this, LongestAnswer, [this] { isSpinning_ = false; });
}

bool SlotMachineManager::AreKnown(std::span<const int32_t> drawn) const {
    const auto isKnown = [&](int32_t symbol) { return symbol >= 0 && symbol < std::ssize(symbols); };
    return drawn.size() == ReelCount && std::ranges::all_of(drawn, isKnown);
}

void SlotMachineManager::Spin(std::vector<int32_t> drawn, int32_t prize) {
    // A draw that is refused here leaves the timer of Pull running, and that ends the wait.
    if (!AreKnown(drawn)) return;
    answerTime_.Stop();
    // Set again, for a late answer can come when the time has run out and the flag is already
    // cleared.
    isSpinning_ = true;
    turning_.Stop();  // after a long silence two answers can come at once
    turning_ = StartRoutine(SpinReels(std::move(drawn), prize));
}

// The routine takes the draw by value, as it goes on after its caller has returned and a reference
// would then point to nothing.
Routine SlotMachineManager::SpinReels(std::vector<int32_t> drawn, int32_t prize) {
    co_await TurnReels(std::move(drawn));
    // Cleared even if he has left meanwhile. Only the result is kept back then, since nobody
    // stands there to read it.
    isSpinning_ = false;
    if (*inUse == this) ShowResult(prize);
}

// One after the other, each makes two rounds and goes on to its symbol.
Routine SlotMachineManager::TurnReels(std::vector<int32_t> drawn) {
    constexpr float Step = 0.05f, Rest = 0.2f;  // s
    const auto count = static_cast<int32_t>(symbols.size());
    for (size_t reel = 0; reel < ReelCount; ++reel) {
        // With 6 symbols, from position 0 to symbol 4, it makes 4 + 12 - 0 = 16 steps, which take
        // 0.8 s, and 16 % 6 is 4. From position 5 to symbol 0 it makes 7. The number is always
        // above 0, since a position is less than count.
        for (int32_t steps = drawn[reel] + 2 * count - positions_[reel]; steps > 0; --steps) {
            // Kept up to date at each step, so that a routine stopped halfway leaves the place
            // from which the next one goes on.
            positions_[reel] = (positions_[reel] + 1) % count;
            ShowReel(reel);
            co_await Seconds(Step);
        }
        co_await Seconds(Rest);
    }
}

void SlotMachineManager::Watch(const NetPlayer& player, const std::vector<int32_t>& drawn) {
    if (!AreKnown(drawn)) return;
    // Noted before the test below, so the label can still name him if the local player leaves the
    // machine soon after.
    watched_ = player;
    watchedAt_ = GetStage().Time.Now().Elapsed;
    if (*inUse == this || isSpinning_) return;
    turning_.Stop();
    turning_ = StartRoutine(TurnReels(drawn));
}

void SlotMachineManager::ShowWhoPlays() const {
    constexpr double Pause = 10;  // seconds after a spin in which he may spin again
    if (!whoPlays) return;
    // For a spin at 100 s the name stands until 110 s, and each further spin begins the time anew.
    const bool plays = watched_ && !(*inUse == this) && GetStage().Time.Now().Elapsed < watchedAt_ + Pause;
    whoPlays->label->text = plays ? ui::Harmless(*watched_->username) + " plays" : "";
}

void SlotMachineManager::ShowReel(size_t reel) const {
    // A machine with fewer than three reels still counts the steps of the others; they are just
    // not seen.
    if (reel < reels.size()) ShowOnly(*reels[reel], reels[reel]->Child(positions_[reel]));
}

void SlotMachineManager::ShowResult(int32_t prize) {
    const bool hasWon = prize > 0;
    // A prize can be a win and yet less than the stake. With 100 put in and 50 paid, the message,
    // the sound and lastWin_ tell of a win, but the words come from LostTexts.
    const std::vector<std::string>& texts = prize >= CurrentBet() ? WinnerTexts : LostTexts;  // less than the stake is a loss
    cheer_ = texts.empty() ? "" : texts[AudioPlayer::Current().Choose(texts.size())];
    if (hasWon) lastWin_ = prize;
    UIMessage::ShowMessage(hasWon ? fmt::format("Amount: {} added", MoneyText(prize)) : "Nothing won");
    PlaySound(hasWon ? winSounds : loseSounds);
}

// A player's own sounds change nothing that is drawn from the world's chance.
void SlotMachineManager::PlaySound(std::span<const Ref<AudioClip>> sounds) const {
    if (source && !sounds.empty()) source->PlayOneShot(sounds[AudioPlayer::Current().Choose(sounds.size())].Get());
}

}  // namespace game
