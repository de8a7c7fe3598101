/*
 * Shows what the local player carries and turns clicks, drags and pad buttons into requests to his
 * PlayerInventoryModule. OnFrame finds that module anew, opens or closes the window, obeys the pad
 * and redraws all slots, so nothing here has to be told of a change. While sell_ is set the window
 * is in sale mode: a click goes to that function, and moving and dropping are off. The window
 * counts as open as long as it holds attention_.
 */
#include "game/trade/UIPlayerInventory.h"

#include "engine/input/Input.h"
#include "engine/input/KeyNames.h"
#include "engine/net/Wire.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "game/screens/Money.h"
#include "game/trade/UIMessage.h"
#include "game/trade/UISlot.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(UIPlayerInventory) {}

SCREEN(UIPlayerInventory) {
    const ui::Theme& theme = ui::Theme::Current();
    const ui::Box page = screen.Page("Inventory", {.ShowsScene = true});
    self.page = page.Panel();
    self.funds = page.Header().Counter("paid", {});
    const ui::Box columns = page.Columns();

    const ui::Box worn = columns.Card(), figure = worn.Row();
    worn.Get<ui::Rect>().maxSize.x = theme.mapSize + theme.slotSize + 3 * theme.gap;
    const ui::Box special = figure.Column();
    // The order matters: the index of a name is that of the slot which AddSlots puts under it.
    for (size_t i = 0; const char* name : {"Weapon", "Rounds", "Clothes", "Pet"}) {
        const ui::Box place = special.Column();
        place.Note(name);
        self.specialContent[i++] = place;
    }
    self.currentCharacter = figure.Picture();
    self.currentCharacter->covers = true;
    self.currentCharacter->Owner().Get<ui::Rect>()->size = {theme.mapSize, 2 * theme.mapSize};
    self.help = worn.Note({});

    self.slotsContent = columns.Grid(9);
    self.slotTemplate = screen.Templates().Slot();
    // Added to the template, so that each copy which AddSlots makes has its UISlot.
    self.slotTemplate->Owner().Add<UISlot>().window = self;
    self.back = page.BackButton("Close");

    const ui::Box tooltip = screen.Tooltip();
    self.tooltipName = tooltip.Text({});
    self.tooltipRarity = tooltip.Note({});
    self.tooltipText = tooltip.Note({});
    self.tooltip = tooltip.Panel();
    self.dragImage = screen.DragImage();
    self.page->Owner().SetActive(false);
}

void UIPlayerInventory::OnCreate() {
    // There is one window for each peer; a second one is an error in the setup.
    if (*Instance) throw std::runtime_error("Instance");
    *Instance = this;
    back->Clicked.Add(this, [this] { Close(); });
}

// Opening and closing

void UIPlayerInventory::Open() {
    if (IsOpen()) return;
    attention_ = Attention::TakeScreen();
    attention_.LetOthersOpen();
    page->Show();
}

void UIPlayerInventory::OpenForSale(std::function<void(int32_t slotIndex)> sell) {
    Open();
    // Set after Open, which does nothing if the window is open already; that one then turns to
    // selling. Close clears it, so a window opened with Tab does not sell.
    sell_ = std::move(sell);
}

void UIPlayerInventory::Close() {
    // OnFrame calls this in each frame in which the window can't be open, so it must do nothing
    // when closed.
    if (!IsOpen()) return;
    attention_.GiveBack();
    sell_ = nullptr;
    PointAt(std::nullopt);
    // Whatever was being carried stays in its slot, as it moves only when it is put down.
    carried_.reset();
    Lift({});
    tooltip->Hide();
    page->Hide();
}

// The key that opened the stand also leads back to its goods.
bool UIPlayerInventory::IsAskedToClose() const {
    return attention_.IsCovered() || attention_.WasPressed(Key::Tab) || attention_.WasPressed(Key::Escape) ||
           (sell_ && (attention_.WasPressed(Key::E) || attention_.WasPressed(Key::F)));
}

void UIPlayerInventory::OnFrame() {
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    things_ = player ? player->Owner().Get<PlayerInventoryModule>() : nullptr;
    // Refresh reads the slots by index, so the window stays shut while there are none.
    const bool canOpen = things_ && !things_->slots.empty() && !player->IsDead();
    // Opening and closing are two branches of one choice. Otherwise the same press of Tab would
    // open the window and close it at once.
    if (!IsOpen() && canOpen && Attention::WasPressedToOpen(Key::Tab)) Open();
    else if (!canOpen || IsAskedToClose()) Close();
    if (!IsOpen()) return;
    funds->text = MoneyText(player->funds);
    const bool isByPad = Input::Current().IsPadInHand();
    help->text = sell_ ? "Choose what you want to sell."
                 : isByPad
                     ? WithKeysInHand("{|South} uses or wears, {|West} takes it along and puts it down, {|North} drops.")
                     : "Click to use or wear. Drag to move, with the right button half of a stack. Drag out of here to drop.";
    if (isByPad) ObeyPad();
    else if (std::exchange(carried_, std::nullopt)) Lift({});
    Refresh(*things_);
}

// It has no pointer to drag with, so a thing goes along with the focus.
void UIPlayerInventory::ObeyPad() {
    const ui::Control* focused = ui::Control::Focused();
    const UISlot* slot = focused ? focused->Owner().Get<UISlot>() : nullptr;
    // The focused slot stands in for the one under a pointer, so the tooltip follows the focus.
    pointedAt_ = slot ? std::optional(slot->index) : std::nullopt;
    if (!slot || !CanDrag()) return;
    if (attention_.WasPressed(PadButton::North)) ThrowAway(slot->index);
    if (attention_.WasPressed(PadButton::West)) {
        // The first press picks up, the second puts down: West on slot 7 and then on slot 12 calls
        // Move(7, 12, false). An empty slot can't be picked up.
        if (carried_) Move(*carried_, slot->index, /*isHalf=*/false), carried_.reset();
        else if (things_->slots[slot->index].Holds()) carried_ = slot->index;
        Lift(carried_ ? things_->slots[*carried_] : ItemSlot());
    }
    if (carried_) dragImage->Owner().Get<ui::Rect>()->MoveTo(ui::ScreenArea(slot->Owner()).Center());
}

// Slots

void UIPlayerInventory::AddSlots() {
    for (int32_t i = 0; i < PlayerInventoryModule::SlotCount; ++i) {
        SceneObject* parent = i < Inventory::SpecialSlots ? specialContent[static_cast<size_t>(i)].Get() : slotsContent.Get();
        ui::Slot& widget = GetStage().Copy(*slotTemplate, parent);
        widget.Owner().SetName(fmt::format("Slot {}", i));
        widget.Clicked.Add(this, [this, i] { Click(i); });
        UISlot& slot = *slots_.emplace_back(widget.Owner().Get<UISlot>());
        slot.index = i;
    }
}

void UIPlayerInventory::Refresh(const PlayerInventoryModule& things) {
    // Made at the first refresh, when there is an inventory to show.
    if (slots_.empty()) AddSlots();
    for (const Ref<UISlot>& slot : slots_) {
        const ItemSlot& held = things.slots[slot->index];
        const auto* useable = held.Holds<UseableItemSO>();
        const bool hasCooldown = useable && useable->cooldownInSeconds > 0;
        slot->Show(held);
        Ref(slot->Owner().Get<ui::Slot>())->isEntry = held.Holds();
        // The share of the whole time: 3 of 12 seconds gives 0.25. Things with the same tag show
        // the same wait, and a kind without a cooldown is kept out of the division.
        slot->ShowCooldown(hasCooldown ? things.GetCooldown(StableHash(useable->cooldownTag)) / useable->cooldownInSeconds : 0);
    }
    // Described anew in each frame, so the tooltip goes away when the slot under the pointer
    // becomes empty.
    Describe(pointedAt_ ? things.slots[*pointedAt_] : ItemSlot());
}

void UIPlayerInventory::PointAt(std::optional<int32_t> slotIndex) { pointedAt_ = slotIndex; }

void UIPlayerInventory::Describe(const ItemSlot& slot) {
    const ItemSO* kind = slot.Holds();
    // While something is dragged its picture is in the way, so there is no tooltip. Past this test
    // pointedAt_ has a value, because Refresh passes an empty slot when it has none.
    const bool isShown = kind && !dragImage->Owner().IsActive();
    tooltip->SetShown(isShown);
    if (!isShown) return;
    const std::optional<Color> rarity = ConfigurationSO::Instance().ColorOf(kind->rarity);
    tooltipName->text = kind->uniqueName;
    tooltipRarity->Owner().SetActive(rarity.has_value());
    tooltipRarity->text = ConfigurationSO::NameOf(kind->rarity);
    tooltipRarity->color = rarity.value_or(tooltipRarity->color);
    if (!sell_) tooltipText->text = slot.TooltipText();
    else if (*pointedAt_ < Inventory::SpecialSlots) tooltipText->text = "Not for sale while in use";
    else tooltipText->text = "Sells for " + MoneyText(kind->PriceFor(slot.amount));
    tooltip->Owner().Get<ui::Rect>()->MoveBeside(slots_[static_cast<size_t>(*pointedAt_)]->Owner());
}

void UIPlayerInventory::Click(int32_t slotIndex) {
    if (!things_) return;
    // In sale mode a click on a special slot does nothing; the tooltip says why.
    if (!sell_) things_->UseOrWear(slotIndex);
    else if (slotIndex >= Inventory::SpecialSlots) sell_(slotIndex);
}

void UIPlayerInventory::Lift(const ItemSlot& slot) {
    const ItemSO* kind = slot.Holds();
    // Only the picture changes here, and the inventory is left as it is.
    dragImage->model = kind ? kind->modelPrefab : nullptr;
    dragImage->Owner().SetActive(kind != nullptr);
}

void UIPlayerInventory::Move(int32_t from, int32_t to, bool isHalf) {
    if (things_ && CanDrag()) things_->Move(from, to, isHalf);
}

void UIPlayerInventory::ThrowAway(int32_t slotIndex) {
    if (!things_ || !CanDrag()) return;
    // Dropping is asked of the server. For a special slot there is only a message, and none if it
    // is empty.
    if (slotIndex >= Inventory::SpecialSlots) things_->Send<&PlayerInventoryModule::CmdDropItem>(slotIndex);
    else if (things_->slots[slotIndex].Holds())
        UIMessage::ShowMessage("What you use can't be dropped. Move it to your other things first.");
}

}  // namespace game
