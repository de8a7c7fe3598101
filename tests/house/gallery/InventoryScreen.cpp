/*
 * Shows a grid of 63 slots over a vector of items, where slot i of the grid stands for items_[i].
 * Each slot carries a SlotHandler that turns pointer events into calls on the screen with the
 * slot's index. The screen changes items_ first and then calls Choose, which redraws the whole
 * grid from it, so the slots hold no state of their own. One tooltip and one drag image serve all
 * slots.
 */
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "tests/house/gallery/Gallery.h"

namespace gallery {

// Tells its screen what the pointer does to one slot.
struct SlotHandler final : Component, ui::HoverListener, ui::DragListener, ui::DropListener {
    Ref<InventoryScreen> screen;

    // The place among the siblings is the index into items_. This holds as long as the grid's
    // children are the slots alone, in the order in which OnCreate copied them.
    int Index() const { return Owner().SiblingIndex(); }
    void OnPointerEnter(const ui::Pointer&) override { screen->Describe(Index()); }
    void OnPointerExit(const ui::Pointer&) override { screen->tooltip->Hide(); }
    // An empty slot has an amount of 0 and cannot be dragged, so Lift, Swap and ThrowAway start
    // from a slot that holds something.
    bool TakesDrag(const ui::Pointer&) const override { return screen->ItemAt(Index()).Amount > 0; }
    void OnBeginDrag(const ui::Pointer&) override { screen->Lift(Index()); }
    void OnDrag(const ui::Pointer& pointer) override { screen->lifted->Owner().Get<ui::Rect>()->MoveTo(pointer.Position); }
    void OnEndDrag(const ui::Pointer& pointer) override {
        screen->lifted->Owner().SetActive(false);
        // Let go over nothing, the item is thrown away. Over another slot that slot's OnDrop does
        // the work, and a cancelled drag changes nothing.
        if (!pointer.Over && !pointer.IsCancelled) screen->ThrowAway(Index());
    }
    void OnDrop(const ui::Pointer& pointer) override {
        // What is dragged need not be a slot. Without a SlotHandler on it the drop is ignored.
        if (const SlotHandler* from = pointer.Dragged->Get<SlotHandler>()) screen->Swap(from->Index(), Index());
    }
};
COMPONENT(SlotHandler) { field("screen", &SlotHandler::screen); }

COMPONENT(InventoryScreen) {}

SCREEN(InventoryScreen) {
    const ui::Box page = screen.Page("Inventory", {.ShowsScene = true});
    page.Header().Counter("paid", "$12,480");
    const ui::Box columns = page.Columns();
    self.grid = columns.Grid(9);
    self.slotTemplate = screen.Templates().Slot();
    // Put on the template before OnCreate copies it, so that every slot gets a handler that knows
    // this screen.
    self.slotTemplate->Owner().Add<SlotHandler>().screen = self;

    const ui::Box chosen = columns.Card().Wide();
    self.chosenPicture = chosen.Picture();
    self.chosenName = chosen.Heading("");
    self.chosenPlace = chosen.Note("");
    chosen.Spacer();
    chosen.KeyHint("Drag", "Move an item");
    self.back = page.BackButton();
    page.MainButton("Use");
    self.page = page.Panel();

    const ui::Box tooltip = screen.Tooltip();
    self.tooltipName = tooltip.Text("");
    self.tooltipText = tooltip.Note("");
    self.tooltip = tooltip.Panel();
    self.lifted = screen.DragImage();
}

namespace {

std::vector<Item> Belongings() {
    using ui::Tone;
    std::vector<Item> items;
    const std::pair<const char*, Tone> cars[] = {
        {"Taxi", Tone::Accent}, {"Pickup", Tone::Good}, {"Van", Tone::Text}, {"Bus", Tone::Bad}, {"Saloon", Tone::Blue}};
    for (const auto& [name, paint] : cars) {
        items.push_back({.Name = name, .Text = "Waits in your garage.", .Amount = 1, .Model = CarModel(name, paint)});
    }
    items[0].Rarity = Tone::Accent;
    // Five cars and four empty items fill indices 0 to 8, the first row of the grid of nine
    // columns. Petrol therefore opens the second row at index 9.
    items.resize(9);
    items.push_back({"Petrol", "Enough for one tank.", "local_gas_station", 12});
    items.push_back({"Spanner", "Mends a car that still rolls.", "build", 1, Tone::Blue});
    items.push_back({"Pizza", "Still warm.", "local_pizza", 250});
    items.push_back({"Key", "To a door near the station.", "vpn_key", 1, Tone::Accent});
    items.push_back(
        {"First aid kit", "Restores half of your health. It can be used once a minute.", "medical_services", 3, Tone::Good});
    // Seven full rows of nine. The last item above has index 13, so 14 to 62 are empty.
    items.resize(63);
    return items;
}

void Show(const Item& item, ui::Image& image) {
    image.model = item.Model;
    image.icon = item.Icon;
}

}  // namespace

void InventoryScreen::OnCreate() {
    items_ = Belongings();
    for (int i = 0; i < std::ssize(items_); ++i) {
        ui::Slot& slot = GetStage().Copy(*slotTemplate, grid.Get());
        slot.Owner().SetName(fmt::format("Slot {}", i + 1));
        // The index is captured by value, since the loop's i is gone when the click comes.
        slot.Clicked.Add(this, [this, i] { Choose(i); });
    }
    back->Clicked.Add(this, [this] { page->Hide(); });
    Choose(0);
}

// Marks one slot as chosen and also serves as the redraw after a swap or a throw. It goes through
// all slots, because a swap changes two of them and the old choice has to lose its mark.
void InventoryScreen::Choose(int index) {
    for (int i = 0; i < std::ssize(items_); ++i) {
        const Item& item = items_[i];
        ui::Slot& slot = *grid->Child(i)->Get<ui::Slot>();
        Show(item, *slot.picture);
        // An amount of 12 reads "x12", while a single item and an empty slot show no number.
        slot.amount->text = item.Amount > 1 ? fmt::format("x{}", item.Amount) : "";
        // Without a rarity the badge stays in place at opacity 0, and the text tone only stands in
        // as a colour.
        slot.badge->color = ui::WithOpacity(ui::Theme::Current().Of(item.Rarity.value_or(ui::Tone::Text)), item.Rarity ? 1 : 0);
        slot.cooldown->fill = item.Icon == "medical_services" ? 0.35f : 0;
        slot.isChosen = i == index;
    }
    Show(items_[index], *chosenPicture);
    chosenName->text = items_[index].Amount > 0 ? items_[index].Name : "Nothing";
    chosenPlace->text = fmt::format("In slot {}", index + 1);
}

void InventoryScreen::Describe(int index) {
    // No tooltip for an empty slot, nor while an item is being dragged across the others.
    if (items_[index].Amount == 0 || lifted->Owner().IsActive()) return;
    tooltipName->text = items_[index].Name;
    tooltipText->text = items_[index].Text;
    tooltip->Owner().Get<ui::Rect>()->MoveBeside(*grid->Child(index));
    tooltip->Show();
}

void InventoryScreen::Lift(int index) {
    Show(items_[index], *lifted);
    lifted->Owner().SetActive(true);
    // The pointer entered the slot before the drag began, so its tooltip may still be open.
    tooltip->Hide();
}

void InventoryScreen::ThrowAway(int index) {
    // The whole amount goes at once, and the slot becomes empty like those that resize made.
    items_[index] = {};
    Choose(index);
}

// The choice follows the dragged item to its new slot. An empty target works as well: the item
// moves and its old slot becomes empty. Dropped on its own slot, it is merely chosen.
void InventoryScreen::Swap(int from, int to) {
    std::swap(items_[from], items_[to]);
    Choose(to);
}

}  // namespace gallery
