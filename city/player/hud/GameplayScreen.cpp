#include "city/player/GameplayScreen.h"

#include "city/player/FPSDisplay.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/ScreenControls.h"
#include "city/player/hud/SeeThroughPanel.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(UIManagerCity) { field.Inject<&UIManagerCity::Construct>(); }
COMPONENT(PcGameplayInputManager) {
    field.Inject<&PcGameplayInputManager::Construct>();
    field("playerStatePresenter", &PcGameplayInputManager::playerStatePresenter);
    field("playerWeaponPresenter", &PcGameplayInputManager::playerWeaponPresenter);
    field("enterCarCode", &PcGameplayInputManager::enterCarCode);
}

// A scene may bring a part, with fields of its own.
template <typename T>
static T& PartOf(SceneObject& owner) {
    T* own = owner.Get<T>();
    return own ? *own : owner.Add<T>();
}

SCREEN(UIManagerCity) {
    const auto hidden = [](const ui::Label& hint) -> SceneObject& {
        SceneObject& row = *hint.Owner().Parent();
        row.SetActive(false);
        return row;
    };
    SceneObject& owner = self.Owner();
    auto& desktop = PartOf<PcGameplayInputManager>(owner);

    const ui::Box hints = screen.Keys();
    ui::Label& moveHint = hints.KeyHint("W A S D", "Run");
    SceneObject& brakeHint = hidden(hints.KeyHint("Space", "Brake"));
    SceneObject& shootHint = hidden(hints.KeyHint({}, "Hold to shoot"));
    hints.KeyHint("Right mouse|Right stick", "Look around");
    SceneObject& weaponHint = *hints.KeyHint({}, "Weapons").Owner().Parent();
    self.weaponHint = weaponHint;
    SceneObject& reloadHint = hidden(hints.KeyHint("R", "Reload"));
    SceneObject& enterHint = hidden(hints.KeyHint(desktop.NamesOfEnterKeys(), "Get into the car"));
    SceneObject& exitHint = hidden(hints.KeyHint(desktop.NamesOfEnterKeys(), "Get out"));
    desktop.useHint = hints.KeyHint(desktop.NamesOfEnterKeys(), {});
    hidden(*desktop.useHint);
    hints.KeyHint("Esc", "Menu");
    self.keys = hints.Panel();
    self.canvas = hints.Object().GetInParents<ui::Canvas>(/*includeInactive=*/true);

    const ui::Box menu = screen.Corner(ui::Corner::TopRight);
    self.menu = menu.Panel();
    self.resetManager = PartOf<ResetManager>(owner);
    self.resetManager->resetButton = menu.IconButton("menu", "Menu");

    const ui::Box middle = screen.Corner(ui::Corner::Bottom);
    auto& cars = PartOf<PlayerEnterCarStatePresenter>(owner);
    cars.enterCarButton = middle.Button("Get in", "directions_car");
    cars.exitCarButton = middle.Button("Get out", "directions_walk");
    for (const Ref<ui::Button>& button : {cars.enterCarButton, cars.exitCarButton}) {
        self.keyNames.emplace_back(ui::Box(button->Owner()).KeyName(NameOf(desktop.enterCarCode)).Owner());
        button->Owner().SetActive(false);
    }
    cars.enterCarKey = self.keyNames.front();
    cars.enterCarHint = enterHint;
    cars.exitCarHint = exitHint;
    cars.brakeHint = brakeHint;
    cars.moveHint = moveHint;
    cars.moveKeys = moveHint.Owner().Parent()->GetInChildren<ui::KeyWords>(/*includeInactive=*/true);
    cars.shootKeys = shootHint.GetInChildren<ui::KeyWords>(/*includeInactive=*/true);
    const ui::Box locked = middle.Plate();
    cars.lockedPlate = locked;
    locked.Get<ui::Rect>().letsPointerThrough = true;
    const ui::Box reason = locked.Row();
    reason.Icon("lock", ui::Tone::Accent);
    cars.lockedNote = reason.Paragraph({});
    cars.SayLocked({});
    self.playerStatePresenter = cars;

    const ui::Box weapons = screen.Corner(ui::Corner::BottomRight).Plate().Named("Weapons");  // out of the hero's way
    weapons.Object().SetActive(false);
    LetSeeThrough(hints.Panel().Owner(), /*staysLegible=*/false);
    LetSeeThrough(weapons.Object(), /*staysLegible=*/true);
    LetSeeThrough(middle.Panel().Owner(), /*staysLegible=*/true);
    self.playerWeaponPresenter = PartOf<PlayerWeaponPresenter>(owner);
    self.playerWeaponPresenter->digits = weaponHint.GetInChildren<ui::KeyWords>(/*includeInactive=*/true);
    self.playerWeaponPresenter->hintsOfWeapon = {shootHint, reloadHint};
    self.playerWeaponPresenter->shotThrough = {weapons.Get<ui::Rect>(), *middle.Panel().Owner().Get<ui::Rect>()};
    self.playerWeaponPresenter->rounds = weapons.Counter("adjust", {});  // at the top: the rest stays in place when it goes
    PartOf<PlayerLifePresenter>(owner).health = weapons.Counter("favorite", {}, ui::Tone::Bad);
    auto& band = PartOf<BandPresenter>(owner);
    band.row = weapons.Row();
    band.screen = self;
    self.playerWeaponPresenter->panel = weapons.Row();
    self.news = screen.ToastColumn(ui::Corner::TopRight);  // the keys and the frame rate take the left
    LetSeeThrough(self.news->original->Owner(), /*staysLegible=*/true);
    self.news->Owner().GetInParents<ui::Canvas>(/*includeInactive=*/true)->order = ui::Canvas::ViewOrder;  // behind dialogs

    desktop.playerStatePresenter = cars;
    desktop.playerWeaponPresenter = self.playerWeaponPresenter;

    SceneObject& rates = owner.GetStage().Create("Frame rate", &owner);
    self.fpsDisplay = rates.Add<FPSDisplay>();
    self.fpsDisplay->SetEnabled(false);
    self.playerWeaponPresenter->shotThrough.emplace_back(*self.fpsDisplay->fpsPanel->Owner().Get<ui::Rect>());
}

void UIManagerCity::Construct(IInputSettings& inputSettings, GeneralSettingData* settings) {
    playerWeaponPresenter->hasWeapons = !settings || settings->BulletSupport();
    weaponHint->SetActive(playerWeaponPresenter->hasWeapons);
    const bool canBeHurt = !settings || settings->healthSystemSupport;
    Ref(Owner().Get<PlayerLifePresenter>())->health->Owner().Parent()->SetActive(canBeHurt);
    Ref(Owner().Get<BandPresenter>())->showsHealth = canBeHurt;
    if (!canBeHurt && !playerWeaponPresenter->hasWeapons) playerWeaponPresenter->Hide();  // its plate would be empty
    const bool isTouched = inputSettings.InputMobilePlatform();
    keys->Owner().SetActive(!isTouched);
    menu->Owner().SetActive(isTouched);
    for (const Ref<SceneObject>& name : keyNames) name->SetActive(!isTouched);
    // A stick lies in its corner then.
    if (isTouched) playerWeaponPresenter->panel->Parent()->SetParent(&menu->Owner(), /*keepWorldPlace=*/false);
    playerWeaponPresenter->namesKeys = !isTouched;
    keys->Owner().Get<ui::Rect>()->letsPointerThrough = true;  // who stands behind them can be shot at
}

void UIManagerCity::Tell(std::string text, std::string icon, float seconds) const {
    ui::Toast& toast = news->Say(std::move(text), ui::Tone::Text, seconds);
    toast.icon->icon = std::move(icon);
}

bool UIManagerCity::TakeBack(std::string_view text) const {
    ui::Toast* toast = FindToast(text);
    if (toast) toast->Hide();
    return toast != nullptr;
}

ui::Toast* UIManagerCity::FindToast(std::string_view text) const {
    for (const SceneObject* place : news->Owner().Children()) {
        auto* toast = place->Get<ui::Toast>();
        if (toast->IsShown() && toast->label->text == text) return toast;
    }
    return nullptr;
}

static constexpr Key AlsoEnters = Key::F;  // as in other games, and on the street of dealers

std::string PcGameplayInputManager::NamesOfEnterKeys() const {
    std::string names(NameOf(enterCarCode));
    if (enterCarCode != AlsoEnters) names.append(" ").append(NameOf(AlsoEnters));
    return names;
}

std::vector<Key> PcGameplayInputManager::Keys() const {
    std::vector<Key> keys{enterCarCode, Key::R};
    if (enterCarCode != AlsoEnters) keys.push_back(AlsoEnters);
    for (int key = static_cast<int>(Key::Digit1); key <= static_cast<int>(Key::Digit9); ++key)
        keys.push_back(static_cast<Key>(key));
    return keys;
}

void PcGameplayInputManager::Construct(IKeyboardInputManager& keyboardInputManager,
                                       PlayerInteractTriggerPresenter* worldButton) {
    keyboardInputManager_ = &keyboardInputManager;
    worldButton_ = worldButton;
}

void PcGameplayInputManager::OnEnable() {
    if (!keyboardInputManager_) return SetEnabled(false);  // the log says who bound none
    for (const Key key : Keys()) keyboardInputManager_->AddListener(*this, key, KeyEventType::Down);
}

void PcGameplayInputManager::OnDisable() {
    if (!keyboardInputManager_) return;
    for (const Key key : Keys()) keyboardInputManager_->RemoveListener(*this, key, KeyEventType::Down);
}

void PcGameplayInputManager::OnFrame() {
    if (Input::Current().WasPressed(PadButton::LeftShoulder) && GetStage().Time.Scale != 0) playerWeaponPresenter->TakeNext();
    if (!useHint) return;
    const bool opensDoor = OpensDoor(), namesKeys = playerWeaponPresenter->namesKeys;
    if (opensDoor) worldButton_->LetPointerThrough(playerWeaponPresenter->ShootsByMouse());
    useHint->Owner().Parent()->SetActive(opensDoor);
    if (namesKeys) playerStatePresenter->NameEnterKey(!opensDoor);
    if (!opensDoor) return;
    useHint->text = worldButton_->Text();
    if (namesKeys) worldButton_->NameKey(NameOf(enterCarCode));
}

// A door is meant before a car that happens to stand there, too.
bool PcGameplayInputManager::OpensDoor() const { return worldButton_ && worldButton_->IsShown(); }

void PcGameplayInputManager::Raise(Key keyCode) {
    if (GetStage().Time.Scale == 0) return;  // the city stands still while the player decides whether to leave
    const bool enters = keyCode == enterCarCode || keyCode == AlsoEnters;
    if (enters && OpensDoor()) worldButton_->Press();
    else if (enters) playerStatePresenter->InteractCar();
    if (keyCode == Key::R) playerWeaponPresenter->Reload();
    if (keyCode >= Key::Digit1 && keyCode <= Key::Digit9)
        playerWeaponPresenter->TryToSelectWeapon(static_cast<int>(keyCode) - static_cast<int>(Key::Digit1));
}

}  // namespace city
