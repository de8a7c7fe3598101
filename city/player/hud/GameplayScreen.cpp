/*
 * Builds the screen of a player in the city and ties the desktop keys to it. The SCREEN block lays
 * out the list of keys, the car buttons, the weapon plate, the news and the frame rate, and hands
 * their widgets to presenters on the same object. Construct then hides what the settings or the
 * kind of input rule out, so it relies on the widgets being there. PcGameplayInputManager listens
 * for single keys and passes them on to the door button, the car or the weapons.
 */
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
    // Adding without a look would put a second, bare part beside the one the scene has set up.
    T* own = owner.Get<T>();
    return own ? *own : owner.Add<T>();
}

namespace {

SceneObject& Hidden(const ui::Label& hint) {
    // Switches off the label's parent, so that the whole line goes and not just its words. The
    // caller gets that line to show it again later.
    SceneObject& row = *hint.Owner().Parent();
    row.SetActive(false);
    return row;
}

// Lines of the list of keys that come and go, or change.
struct Hints {
    // References only: the widgets belong to the screen, and this bundle is gone once the
    // presenters have what they need.
    ui::Label& Move;
    SceneObject &Brake, &Shoot, &Reload, &EnterCar, &ExitCar;
};

Hints AddHints(UIManagerCity& self, const ui::Box& keys, PcGameplayInputManager& desktop) {
    ui::Label& move = keys.KeyHint("W A S D", "Run");
    SceneObject& brake = Hidden(keys.KeyHint("Space", "Brake"));
    SceneObject& shoot = Hidden(keys.KeyHint({}, "Hold to shoot"));
    keys.KeyHint("Right mouse|Right stick", "Look around");
    // Keeps the line and not the label, because Construct hides it whole and AddWeapons looks for
    // its key words.
    self.weaponHint = keys.KeyHint({}, "Weapons").Owner().Parent();
    SceneObject& reload = Hidden(keys.KeyHint("R", "Reload"));
    SceneObject& enterCar = Hidden(keys.KeyHint(desktop.NamesOfEnterKeys(), "Get into the car"));
    SceneObject& exitCar = Hidden(keys.KeyHint(desktop.NamesOfEnterKeys(), "Get out"));
    // The words are empty here. OnFrame fills them with the text of the door's button.
    desktop.useHint = keys.KeyHint(desktop.NamesOfEnterKeys(), {});
    Hidden(*desktop.useHint);
    keys.KeyHint("Esc", "Menu");
    return {move, brake, shoot, reload, enterCar, exitCar};
}

void AddCarButtons(UIManagerCity& self, const ui::Box& middle, const Hints& hints, Key enterKey) {
    auto& cars = PartOf<PlayerEnterCarStatePresenter>(self.Owner());
    cars.enterCarButton = middle.Button("Get in", "directions_car");
    cars.exitCarButton = middle.Button("Get out", "directions_walk");
    for (const Ref<ui::Button>& button : {cars.enterCarButton, cars.exitCarButton}) {
        // Kept in a list so that Construct can hide the key names on a touch screen while the
        // buttons stay.
        self.keyNames.emplace_back(ui::Box(button->Owner()).KeyName(NameOf(enterKey)).Owner());
        button->Owner().SetActive(false);
    }
    // The front one belongs to the button for getting in, because the loop takes that button
    // first. Turning the loop's order round would hand over the wrong name.
    cars.enterCarKey = self.keyNames.front();
    cars.enterCarHint = hints.EnterCar;
    cars.exitCarHint = hints.ExitCar;
    cars.brakeHint = hints.Brake;
    cars.moveHint = hints.Move;
    // Searches inactive objects too, for the lines of the list may be hidden at this moment.
    cars.moveKeys = hints.Move.Owner().Parent()->GetInChildren<ui::KeyWords>(/*includeInactive=*/true);
    cars.shootKeys = hints.Shoot.GetInChildren<ui::KeyWords>(/*includeInactive=*/true);
    const ui::Box locked = middle.Plate();
    cars.lockedPlate = locked;
    // The plate only tells something, so it must not catch the clicks meant for the city behind
    // it.
    locked.Get<ui::Rect>().letsPointerThrough = true;
    const ui::Box reason = locked.Row();
    reason.Icon("lock", ui::Tone::Accent);
    cars.lockedNote = reason.Paragraph({});
    cars.SayLocked({});
    self.playerStatePresenter = cars;
}

// With the health of the player and the band.
void AddWeapons(UIManagerCity& self, const ui::Box& plate, const Hints& hints) {
    auto& weapons = PartOf<PlayerWeaponPresenter>(self.Owner());
    // AddHints must have run before, as it sets weaponHint.
    weapons.digits = self.weaponHint->GetInChildren<ui::KeyWords>(/*includeInactive=*/true);
    weapons.hintsOfWeapon = {hints.Shoot, hints.Reload};
    weapons.rounds = plate.Counter("adjust", {});  // at the top: the rest stays in place when it goes
    PartOf<PlayerLifePresenter>(self.Owner()).health = plate.Counter("favorite", {}, ui::Tone::Bad);
    auto& band = PartOf<BandPresenter>(self.Owner());
    band.row = plate.Row();
    band.screen = self;
    weapons.panel = plate.Row();
    self.playerWeaponPresenter = weapons;
}

}  // namespace

SCREEN(UIManagerCity) {
    SceneObject& owner = self.Owner();
    // Made before the list of keys, which prints the names of this part's enter keys.
    auto& desktop = PartOf<PcGameplayInputManager>(owner);
    const ui::Box keys = screen.Keys();
    const Hints hints = AddHints(self, keys, desktop);
    self.keys = keys.Panel();
    self.canvas = keys.Object().GetInParents<ui::Canvas>(/*includeInactive=*/true);

    const ui::Box menu = screen.Corner(ui::Corner::TopRight);
    self.menu = menu.Panel();
    self.resetManager = PartOf<ResetManager>(owner);
    // The dialog's manager binds this button in its OnStart, so it is handed over while the screen
    // is being built.
    self.resetManager->resetButton = menu.IconButton("menu", "Menu");

    const ui::Box middle = screen.Corner(ui::Corner::Bottom);
    AddCarButtons(self, middle, hints, desktop.enterCarCode);
    const ui::Box weapons = screen.Corner(ui::Corner::BottomRight).Plate().Named("Weapons");  // out of the hero's way
    // Starts hidden, like the car buttons, until there is something to show on it.
    weapons.Object().SetActive(false);
    LetSeeThrough(keys.Panel().Owner(), /*staysLegible=*/false);
    LetSeeThrough(weapons.Object(), /*staysLegible=*/true);
    LetSeeThrough(middle.Panel().Owner(), /*staysLegible=*/true);
    AddWeapons(self, weapons, hints);
    self.news = screen.ToastColumn(ui::Corner::TopRight);  // the keys and the frame rate take the left
    LetSeeThrough(self.news->original->Owner(), /*staysLegible=*/true);
    self.news->Owner().GetInParents<ui::Canvas>(/*includeInactive=*/true)->order = ui::Canvas::ViewOrder;  // behind dialogs

    // Only now, since AddCarButtons and AddWeapons have just set these two.
    desktop.playerStatePresenter = self.playerStatePresenter;
    desktop.playerWeaponPresenter = self.playerWeaponPresenter;

    // An object of its own keeps the display's switching apart from the rest of the screen. It
    // stays disabled until someone calls Enable.
    SceneObject& rates = owner.GetStage().Create("Frame rate", &owner);
    self.fpsDisplay = rates.Add<FPSDisplay>();
    self.fpsDisplay->SetEnabled(false);
    self.playerWeaponPresenter->shotThrough = {weapons.Get<ui::Rect>(), *middle.Panel().Owner().Get<ui::Rect>(),
                                               *self.fpsDisplay->fpsPanel->Owner().Get<ui::Rect>()};
}

void UIManagerCity::Construct(IInputSettings& inputSettings, GeneralSettingData* settings) {
    // Without settings the game counts as having everything, weapons and health alike.
    playerWeaponPresenter->hasWeapons = !settings || settings->BulletSupport();
    weaponHint->SetActive(playerWeaponPresenter->hasWeapons);
    const bool canBeHurt = !settings || settings->healthSystemSupport;
    // The counter's parent is what gets switched, so that its icon goes with the number.
    Ref(Owner().Get<PlayerLifePresenter>())->health->Owner().Parent()->SetActive(canBeHurt);
    Ref(Owner().Get<BandPresenter>())->showsHealth = canBeHurt;
    if (!canBeHurt && !playerWeaponPresenter->hasWeapons) playerWeaponPresenter->Hide();  // its plate would be empty
    // Touch and keys exclude each other here: the list of keys and the key names show without
    // touch, the menu button with it, as Escape does that work on a desktop.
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
    // The icon is set on the toast that Say returns, as Say itself is given only words, tone and
    // time.
    toast.icon->icon = std::move(icon);
}

bool UIManagerCity::TakeBack(std::string_view text) const {
    ui::Toast* toast = FindToast(text);
    if (toast) toast->Hide();
    // Tells whether there was such a message. One that has already faded counts as none.
    return toast != nullptr;
}

ui::Toast* UIManagerCity::FindToast(std::string_view text) const {
    for (const SceneObject* place : news->Owner().Children()) {
        auto* toast = place->Get<ui::Toast>();
        // Compares the whole text, so a message with a number in it has to be asked for with the
        // same number. Hidden toasts keep their place in the column and must be passed over. Every
        // child of the column has to carry a Toast.
        if (toast->IsShown() && toast->label->text == text) return toast;
    }
    return nullptr;
}

static constexpr Key AlsoEnters = Key::F;  // as in other games, and on the street of dealers

std::string PcGameplayInputManager::NamesOfEnterKeys() const {
    std::string names(NameOf(enterCarCode));
    // With E as the enter key this gives "E F", in the form of "W A S D" above. With F it stays a
    // single name.
    if (enterCarCode != AlsoEnters) names.append(" ").append(NameOf(AlsoEnters));
    return names;
}

std::vector<Key> PcGameplayInputManager::Keys() const {
    std::vector<Key> keys{enterCarCode, Key::R};
    // If F already is the enter key, a second entry would have Raise called twice for one press,
    // and the player would get in and straight out again.
    if (enterCarCode != AlsoEnters) keys.push_back(AlsoEnters);
    for (int key = static_cast<int>(Key::Digit1); key <= static_cast<int>(Key::Digit9); ++key)
        keys.push_back(static_cast<Key>(key));
    // OnEnable and OnDisable both go by this list. If enterCarCode changes in between, the
    // listener for the old key stays behind.
    return keys;
}

void PcGameplayInputManager::Construct(IKeyboardInputManager& keyboardInputManager,
                                       PlayerInteractTriggerPresenter* worldButton) {
    keyboardInputManager_ = &keyboardInputManager;
    // May be null in a scene without doors. OpensDoor covers that for the methods below.
    worldButton_ = worldButton;
}

void PcGameplayInputManager::OnEnable() {
    // Runs into OnDisable with nothing bound, which is why that method checks the pointer too.
    if (!keyboardInputManager_) return SetEnabled(false);  // the log says who bound none
    for (const Key key : Keys()) keyboardInputManager_->AddListener(*this, key, KeyEventType::Down);
}

void PcGameplayInputManager::OnDisable() {
    if (!keyboardInputManager_) return;
    for (const Key key : Keys()) keyboardInputManager_->RemoveListener(*this, key, KeyEventType::Down);
}

void PcGameplayInputManager::OnFrame() {
    // The pad does not come through Raise, so the standstill of the city has to be checked here as
    // well.
    if (Input::Current().WasPressed(PadButton::LeftShoulder) && GetStage().Time.Scale != 0) playerWeaponPresenter->TakeNext();
    if (!useHint) return;
    const bool opensDoor = OpensDoor(), namesKeys = playerWeaponPresenter->namesKeys;
    // A shown door means that worldButton_ is set. While the mouse shoots, its button must not
    // swallow the shots.
    if (opensDoor) worldButton_->LetPointerThrough(playerWeaponPresenter->ShootsByMouse());
    useHint->Owner().Parent()->SetActive(opensDoor);
    // Only one button bears the key's name at a time: the car's button gives it up while a door is
    // at hand, just as Raise decides.
    if (namesKeys) playerStatePresenter->NameEnterKey(!opensDoor);
    if (!opensDoor) return;
    // Read in each frame, since another door may have put other words on the same button.
    useHint->text = worldButton_->Text();
    if (namesKeys) worldButton_->NameKey(NameOf(enterCarCode));
}

// A door is meant before a car that happens to stand there, too.
bool PcGameplayInputManager::OpensDoor() const { return worldButton_ && worldButton_->IsShown(); }

void PcGameplayInputManager::Raise(Key keyCode) {
    if (GetStage().Time.Scale == 0) return;  // the city stands still while the player decides whether to leave
    const bool enters = keyCode == enterCarCode || keyCode == AlsoEnters;
    // The door gets the key alone. If both were served, one press would open the door and enter a
    // car.
    if (enters && OpensDoor()) worldButton_->Press();
    else if (enters) playerStatePresenter->InteractCar();
    if (keyCode == Key::R) playerWeaponPresenter->Reload();
    // Digits count from 1 and weapons from 0, so Digit3 selects index 2.
    if (keyCode >= Key::Digit1 && keyCode <= Key::Digit9)
        playerWeaponPresenter->TryToSelectWeapon(static_cast<int>(keyCode) - static_cast<int>(Key::Digit1));
}

}  // namespace city
