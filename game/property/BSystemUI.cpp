/*
 * Lets the player pick what to build from a tree of categories and passes his choice to the
 * BSystem on the same object. A path with slashes names the level he is at, and Show rebuilds the
 * list from it whenever he goes down or back up. Whether the menu is open rests on attention_
 * alone, which SetActive takes or drops together with showing the content. While it is open,
 * OnFrame handles the keys that leave it and refreshes the funds and the note on the ground.
 */
#include "game/property/BSystemUI.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/property/BSystem.h"
#include "game/property/PlaceableSO.h"
#include "game/property/PlacementModule.h"
#include "game/screens/Money.h"
#include "game/screens/UICategory.h"
#include "game/world/CustomNetManager.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(BSystemUI) {
    using T = BSystemUI;
    field("content", &T::content).Hidden();
    field("uICategory", &T::uICategory).Hidden();
    field("accountInfoText", &T::accountInfoText).Hidden();
    field("ground", &T::ground).Hidden();
    field("future", &T::future).Hidden();
    field("clearPlaceableButton", &T::clearPlaceableButton).Hidden();
    field("done", &T::done).Hidden();
}

// OnCreate and OnFrame use what is set here without a null check, so it has to be built before
// either runs.
SCREEN(BSystemUI) {
    const ui::Box page = screen.Page("Build", {.ShowsScene = true, .IsFull = true});
    self.accountInfoText = page.Header().Number({}, ui::Tone::Accent);
    self.uICategory = page.Column().Wide().Tall().Object().Add<UICategory>();
    self.uICategory->isEntry = true;
    self.ground = page.Note({});
    self.future = page.Note({});
    self.clearPlaceableButton = page.BackButton("Empty hands");
    self.done = page.MainButton("Done");
    self.content = page.Panel();
}

void BSystemUI::OnCreate() {
    BSystem& hands = *Ref(Owner().Get<BSystem>());
    // SetActive(false) would return at once here, since attention_ is still empty, so the content
    // is hidden directly.
    content->Owner().SetActive(false);
    const bool isKept = static_cast<bool>(*CustomNetManager::Instance);  // a game that a player hosts has another manager
    future->text = fmt::format("What you build {}. Sold, it gives you back most of its price.",
                               isKept ? "stays in this world while you are away" : "stands until this game ends");
    // At the top the name stands alone, as a leading slash would make another path: "A" from
    // there, then "A/B" below it.
    uICategory->onOptionSelect.Add(this, [this](const std::string& name) { Show(path_.empty() ? name : path_ + "/" + name); });
    uICategory->onItemSelect.Add(this, [this, &hands](const std::string& name) {
        SetActive(false);
        hands.Choose(PlaceableSO::GetPlaceableSO(name));
    });
    uICategory->returnButton->Clicked.Add(this, [this] {
        // From "A/B" this leads to "A", and from "A", which has no slash, to the top.
        const size_t lastLevel = path_.rfind('/');
        Show(lastLevel == std::string::npos ? "" : path_.substr(0, lastLevel));
    });
    // Unlike the choice of an item, this leaves the menu open.
    clearPlaceableButton->Clicked.Add(this, [&hands] { hands.Choose(nullptr); });
    done->Clicked.Add(this, [this] { SetActive(false); });
    Show({});
}

// It leaves path_ as it is, so the menu opens again at the category where it was closed.
void BSystemUI::SetActive(bool isActive) {
    if (isActive == Active()) return;
    attention_ = isActive ? Attention::TakeScreen() : Attention();
    attention_.LetOthersOpen();
    content->SetShown(isActive);
}

void BSystemUI::Show(std::string path) {
    path_ = std::move(path);
    uICategory->headerText->text = path_.empty() ? "Choose Category" : path_ + " <color=#27ae60>(Category)</color>";
    uICategory->returnButton->Owner().SetActive(!path_.empty());
    // Cleared before the lookup, so that a path without a category doesn't keep the options of the
    // level before.
    uICategory->ClearOptions();
    const PlaceableSO::Category* category = PlaceableSO::GetCategory(path_);
    if (!category) return;
    for (const PlaceableSO::Category& each : category->subcategories)
        uICategory->AddOption(each.name, each.name, Typeface::Regular);
    for (const Ref<PlaceableSO>& each : category->placeableSOs)
        uICategory->AddItem(each->uniqueName, each->modelPrefab, each->price);
}

void BSystemUI::OnFrame() {
    if (!Active()) return;
    // The same button of a pad leads out of a category first.
    if (!path_.empty() && attention_.WasPressed(PadButton::East)) return uICategory->returnButton->Clicked();
    if (attention_.IsCovered() || attention_.WasPressed(Key::X) || attention_.WasPressed(Key::Escape)) return SetActive(false);
    const BSystem& hands = *Ref(Owner().Get<BSystem>());
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    // Without a local player the last amount stays.
    if (player) accountInfoText->text = "Funds: " + MoneyText(player->funds);
    clearPlaceableButton->interactable = static_cast<bool>(hands.currentPlaceableSO);
    ground->text = hands.WhereToBuild() + ".";
}

}  // namespace game
