#pragma once

#include "engine/base/Peer.h"
#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "game/items/ItemSO.h"
#include "game/screens/Attention.h"

namespace game {

// One of the goods in the shop's window. A click buys a full stack.
class ShopItem final : public Component {
public:
    Ref<ItemSO> itemSO;
    Ref<ui::Label> itemNameText, itemRarityText, itemPriceText;
    Ref<ui::Image> itemImage;

    void SetUpItem(ItemSO& kind);
    void BuyItem() const;
};

// The window of the stand that the local player is at: what it sells, and the way to sell what he has.
class ItemShop final : public Component {
public:
    static inline PerPeer<Ref<ItemShop>> Instance;

    Ref<ui::Panel> page;
    Ref<ui::Label> funds;
    Ref<ui::Tabs> goods;
    Ref<ui::Button> back, sell;
    Ref<ShopItem> itemTemplate;

    void Open(const std::vector<Ref<ItemSO>>& items);
    void SellItems();
    void Close();
    bool IsOpen() const { return static_cast<bool>(attention_); }

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override { Close(); }

private:
    void Fill(const std::vector<Ref<ItemSO>>& items);

    Attention attention_;
    std::vector<Ref<ItemSO>> shown_;
    std::vector<Ref<ShopItem>> rows_;
};

}  // namespace game
