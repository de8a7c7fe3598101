#pragma once

#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "engine/ui/Theme.h"

// Screens made of blocks alone, as a small game would have them. None is ever copied, so their fields are not described.
namespace gallery {

using namespace engine;

class SignInScreen final : public Component {
public:
    static constexpr size_t LongestName = 60;
    Ref<ui::Panel> page, question;
    Ref<ui::TextField> name, password;
    Ref<ui::Label> error, waiting;
    Ref<ui::Button> connect, quit, stay;
    Event<const std::string&> SignedIn;

    void OnCreate() override;

private:
    Routine Connect();
};

class PlayScreen final : public Component {
public:
    Ref<ui::Label> name, history;
    Ref<ui::TextField> message;
    Ref<ui::Toast> toast;
    Ref<ui::ToastColumn> news;
    Ref<ui::Panel> friends;

    void OnCreate() override;
    void OnFrame() override;
    void Greet(const std::string& player);
};

SceneObject& CarModel(const std::string& mesh, ui::Tone paint);  // a template

struct Item {
    std::string Name, Text, Icon;
    int Amount = 0;
    std::optional<ui::Tone> Rarity;
    Ref<SceneObject> Model;
};

class InventoryScreen final : public Component {
public:
    Ref<ui::Panel> page, tooltip;
    Ref<SceneObject> grid;
    Ref<ui::Slot> slotTemplate;
    Ref<ui::Image> chosenPicture, lifted;
    Ref<ui::Label> chosenName, chosenPlace, tooltipName, tooltipText;
    Ref<ui::Button> back;

    void OnCreate() override;
    const Item& ItemAt(int index) const { return items_[index]; }
    void Describe(int index);
    void Lift(int index);
    void Swap(int from, int to);
    void ThrowAway(int index);

private:
    void Choose(int index);
    std::vector<Item> items_;
};

class BlocksScreen final : public Component {
public:
    Ref<ui::Panel> page;
    Ref<ui::Button> back;
    std::vector<Ref<ui::Control>> hovered, pressed;
    Ref<ui::TextField> typedInto;

    void OnCreate() override;
    void PutFingersDown() const;  // on the controls that are to be hovered and pressed
};

// Opens the screens by their keys: I, B, and O to sign out. P puts the controls into their states, L lets them go.
class Gallery final : public Component {
public:
    void OnCreate() override;
    void OnFrame() override;
    void BetweenFrames() const;  // where devices report

private:
    Ref<SignInScreen> signIn_;
    Ref<PlayScreen> play_;
    Ref<InventoryScreen> inventory_;
    Ref<BlocksScreen> blocks_;
};

}  // namespace gallery
