/*
 * Runs the shop's window: it shows a stand's goods in tabs, and passes buying and selling on to
 * the local player's PlayerInteractionModule. Open takes the attention and fills the tabs, while
 * OnFrame shows the page, keeps funds and price colours current and notices when it is time to
 * close. The shop counts as open as long as attention_ is held, so IsOpen stays true while the
 * inventory's window replaces the page for a sale.
 */
#include "game/trade/ItemShop.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/screens/Money.h"
#include "game/trade/PlayerInteractionModule.h"
#include "game/trade/UIPlayerInventory.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

namespace {

constexpr int Columns = 3;

// The index of a tab, in the order in which the screen names them; a kind that is none of these
// classes lands in the last, 3.
size_t ShelfOf(const ItemSO& kind) {
    if (dynamic_cast<const WeaponItemSO*>(&kind) || dynamic_cast<const AmmoItemSO*>(&kind)) return 0;
    if (dynamic_cast<const ConsumableItemSO*>(&kind)) return 1;
    return dynamic_cast<const OutfitItemSO*>(&kind) ? 2 : 3;
}

// Needs a local player, so it is for clicks made while the window is open.
PlayerInteractionModule& Customer() { return *Ref((*NetPlayer::LocalNetPlayer)->Owner().Get<PlayerInteractionModule>()); }

}  // namespace

// One of the goods

COMPONENT(ShopItem) {
    field("itemNameText", &ShopItem::itemNameText).Hidden();
    field("itemRarityText", &ShopItem::itemRarityText).Hidden();
    field("itemPriceText", &ShopItem::itemPriceText).Hidden();
    field("itemImage", &ShopItem::itemImage).Hidden();
}

void ShopItem::SetUpItem(ItemSO& kind) {
    itemSO = kind;
    // A kind named Apple with a stack of 5 reads "Apple x5"; with a stack of 1 it shows the bare
    // name.
    itemNameText->text = kind.stackSize > 1 ? fmt::format("{} x{}", kind.uniqueName, kind.stackSize) : kind.uniqueName;
    itemRarityText->text = ConfigurationSO::NameOf(kind.rarity);
    itemRarityText->color = ConfigurationSO::Instance().ColorOf(kind.rarity).value_or(itemRarityText->color);
    itemPriceText->text = MoneyText(kind.price);
    itemImage->model = kind.modelPrefab;
}

void ShopItem::BuyItem() const { Customer().AddItem(*itemSO); }

// The window

COMPONENT(ItemShop) {}

SCREEN(ItemShop) {
    const ui::Theme& theme = ui::Theme::Current();
    const ui::Box page = screen.Page("Shop", {.ShowsScene = true, .IsFull = true});
    self.page = page.Panel();
    self.funds = page.Header().Counter("paid", {});
    self.goods = page.Tabs({"Weapons", "Food", "Clothes", "Pets and more"});
    self.back = page.BackButton("Close");
    self.sell = page.MainButton("Sell your things");

    // Built once among the templates; Fill copies this card for each of the goods.
    const ui::Box row = screen.Templates().CardButton(), line = row.Row();
    ShopItem& item = row.Object().Add<ShopItem>();
    self.itemTemplate = item;
    item.itemImage = line.Picture();
    item.itemImage->Owner().Get<ui::Rect>()->size = Vec2(theme.slotSize);
    const ui::Box words = line.Column().Wide();
    item.itemNameText = words.Text({});
    item.itemRarityText = words.Note({});
    item.itemPriceText = line.Number({}, ui::Tone::Accent);
    self.page->Owner().SetActive(false);
}

void ItemShop::OnCreate() {
    *Instance = this;
    back->Clicked.Add(this, [this] { Close(); });
    sell->Clicked.Add(this, [this] { SellItems(); });
}

void ItemShop::Open(const std::vector<Ref<ItemSO>>& items) {
    if (IsOpen()) return;
    attention_ = Attention::TakeScreen();
    Ref((*NetPlayer::LocalNetPlayer)->Owner().Get<Situation>())->inShop = true;
    // Goods that are shown already keep their rows, so opening the same stand again builds
    // nothing.
    if (shown_ != items) Fill(items);
}

void ItemShop::Fill(const std::vector<Ref<ItemSO>>& items) {
    for (const Ref<SceneObject>& shelf : goods->pages) {
        for (SceneObject* old : shelf->Children()) Destroy(old);
        ui::Box(*shelf).Grid(Columns);
    }
    rows_.clear();
    shown_ = items;
    for (const Ref<ItemSO>& kind : items) {
        const SceneObject& shelf = *goods->pages[ShelfOf(*kind)];
        // The new grid was added last, so it is the last child even if old ones still count.
        ShopItem& item = GetStage().Copy(*itemTemplate, shelf.Child(shelf.ChildCount() - 1));
        item.Owner().SetName(kind->uniqueName);
        item.SetUpItem(*kind);
        ui::Button& button = *Ref(item.Owner().Get<ui::Button>());
        button.isEntry = true;
        button.Clicked.Add(&item, [&item] { item.BuyItem(); });
        rows_.emplace_back(item);
    }
}

void ItemShop::SellItems() {
    if (UIPlayerInventory* things = UIPlayerInventory::Instance->Get())
        things->OpenForSale([](int32_t slotIndex) { Customer().RemoveItem(slotIndex); });
}

void ItemShop::Close() {
    if (!IsOpen()) return;
    attention_.GiveBack();
    // The player may be gone by now, since OnFrame closes the window for that reason, too.
    if (const NetPlayer* player = NetPlayer::LocalNetPlayer->Get()) Ref(player->Owner().Get<Situation>())->inShop = false;
    if (UIPlayerInventory* things = UIPlayerInventory::Instance->Get()) things->Close();
    page->Hide();
}

// While he sells, the inventory's window has the attention, and closes by itself.
void ItemShop::OnFrame() {
    if (!IsOpen()) return;
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    const UIPlayerInventory* things = UIPlayerInventory::Instance->Get();
    const bool isAskedToClose =
        attention_.WasPressed(Key::E) || attention_.WasPressed(Key::F) || attention_.WasPressed(Key::Escape);
    // Has to return here, since the lines below read the player.
    if (!player || player->IsDead() || isAskedToClose) return Close();
    // Hidden during a sale and back again afterwards, without giving up attention_.
    page->SetShown(!things || !things->IsOpen());
    funds->text = MoneyText(player->funds);
    for (const Ref<ShopItem>& row : rows_) {
        // With funds of 50, a price of 50 keeps the accent and 51 turns bad.
        const ui::Tone tone = row->itemSO->price > player->funds ? ui::Tone::Bad : ui::Tone::Accent;
        row->itemPriceText->color = ui::Theme::Current().Of(tone);
    }
}

}  // namespace game
