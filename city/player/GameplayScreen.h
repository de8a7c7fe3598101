#pragma once

#include "city/npc/Weapon.h"
#include "city/player/Components.h"
#include "city/player/InputServices.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/ui/HitMarks.h"
#include "engine/ui/HurtFlash.h"
#include "engine/ui/KeyWords.h"

namespace engine::ui {
class Button;
class Canvas;
class Image;
class KeyWords;
class Label;
class Panel;
class Rect;
class Slot;
class Toast;
class ToastColumn;
}  // namespace engine::ui

// What a player sees beside the city, and the keys that do the same as its buttons.
namespace city {

class CarSlots;
enum class Chance : uint32_t;
class FPSDisplay;
class GeneralSettingData;
class PlayerActorTracker;
class PlayerInteractTriggerPresenter;
class PlayerSession;
class ChaserController;
class PoliceSquad;
class ResetManager;
class UIManagerCity;
struct CharacterSessionData;
struct ISceneService;

// Asks PlayerInteractCarSystem for what the player wants with a car, through a single entity.
class PlayerInteractCarStateModel {
public:
    explicit PlayerInteractCarStateModel(EntityManager& entityManager);

    city::PlayerInteractCarState PlayerInteractCarState() const { return playerInteractCarState_; }  // that is shown
    void SetInteractState(city::PlayerInteractCarState state) { playerInteractCarState_ = state; }
    void RaiseEnterCar() { Request(EnterCarState::Enter); }
    void RaiseExitCar() { Request(EnterCarState::Leave); }

private:
    void Request(EnterCarState state);

    EntityManager& entityManager_;
    Entity playerEnterCarStateEntity_;
    city::PlayerInteractCarState playerInteractCarState_ = city::PlayerInteractCarState::Default;
};

// Offers to get into a car that is near, and out of the player's own.
class PlayerEnterCarStatePresenter : public Component {
public:
    Ref<ui::Button> enterCarButton, exitCarButton;
    Ref<SceneObject> enterCarHint, exitCarHint, brakeHint;  // name the keys; may be missing
    Ref<SceneObject> enterCarKey;                           // on the button; may be missing
    Ref<SceneObject> brakeButton;                           // beside a joystick; may be missing
    Ref<SceneObject> lockedPlate;                           // around the next; may be missing, too
    Ref<ui::Label> lockedNote;                              // says why a car is not offered; may be missing
    Ref<ui::Label> moveHint;                                // says what the keys for walking do; may be missing
    Ref<ui::KeyWords> moveKeys, shootKeys;                  // name them; may be missing

    void SwitchPlayerInteractState(PlayerInteractCarState state);
    void InteractCar();                             // does what is offered, if anything
    void SayLocked(std::string_view reason) const;  // of a car that is not offered; empty: there is none
    void NameEnterKey(bool isNamed);                // false: the key does something else here
    void RaiseEnterCar() { PlayerStateModel().RaiseEnterCar(); }
    void RaiseExitCar() { PlayerStateModel().RaiseExitCar(); }
    PlayerInteractCarStateModel& PlayerStateModel();  // made when it is first asked for

    void OnCreate() override;

private:
    std::unique_ptr<PlayerInteractCarStateModel> playerStateModel_;
    bool namesEnterKey_ = true;
};

// The player's weapons in a row, after a place that puts them away.
class PlayerWeaponPresenter : public Component {
public:
    Ref<SceneObject> panel;
    Ref<ui::Label> rounds;                        // in the weapon that is ready, or that it is being reloaded
    Ref<ui::KeyWords> digits;                     // in the list of keys; may be missing
    std::vector<Ref<SceneObject>> hintsOfWeapon;  // there, too: only true while one is ready
    std::vector<Ref<ui::Rect>> shotThrough;       // take no clicks while the mouse shoots
    bool hideVehicleUI = false;                   // no panel in a car
    bool namesKeys = true;                        // each place says by which digit it is chosen
    bool hasWeapons = true;                       // false: nobody shoots here, and only the health is shown

    void Construct(PlayerActorTracker& playerActorTracker, PlayerSession& playerSession, WeaponFactory& weaponFactory);
    void TryToSelectWeapon(int index);  // by its place in the row; does nothing where there is none
    void TakeNext();                    // in the row, and after the last one the first
    void Reload() const;                // what is in the hand, unless it is full
    bool ShootsByMouse() const;         // a click into the city would be a shot
    void SelectWeapon(WeaponType weaponType);
    void SwitchActivePanelState(bool isActive);
    void Hide();  // for good

    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;

private:
    Weapon* Ready() const;  // what a shot is fired with; null: the hands are empty
    bool IsDrawn() const;
    void OnSwitchActor(SceneObject* newTarget);
    void InitPanel();
    void AddButton(WeaponType weaponType);
    void Take(WeaponType weaponType);

    struct WeaponButton {
        WeaponType Type;
        Ref<ui::Slot> Slot;
    };
    Ref<PlayerActorTracker> playerActorTracker_;
    Ref<PlayerSession> playerSession_;
    Ref<WeaponFactory> weaponFactory_;
    std::vector<WeaponButton> weaponButtons_;  // in the order of the row
};

// A key leads through doors, into cars and out of them, and the digits choose what is in the hand.
class PcGameplayInputManager : public Component, public IKeyListener {
public:
    Ref<PlayerEnterCarStatePresenter> playerStatePresenter;
    Ref<PlayerWeaponPresenter> playerWeaponPresenter;
    Ref<ui::Label> useHint;  // says what the button in the world does, while there is one
    Key enterCarCode = Key::E;

    void Construct(IKeyboardInputManager& keyboardInputManager, PlayerInteractTriggerPresenter* worldButton);
    void Raise(Key keyCode) override;
    std::string NamesOfEnterKeys() const;

    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;

private:
    std::vector<Key> Keys() const;
    bool OpensDoor() const;  // or takes what the button in the world is for, in place of getting into a car
    IKeyboardInputManager* keyboardInputManager_ = nullptr;
    Ref<PlayerInteractTriggerPresenter> worldButton_;
};

// Shows the player's health. The city goes on when the player has died, and the camera stays where that was: then one can begin
// again, or leave.
class PlayerLifePresenter : public Component {
public:
    Ref<ui::Label> health, reason;
    Ref<ui::Panel> end;
    Ref<ui::Button> again, menu;

    void Construct(PlayerActorTracker& playerActorTracker, PlayerSession& playerSession, ISceneService* sceneService);
    void BeginAgain();
    bool HasEnded() const { return hasEnded_; }
    void RepeatWarning();  // of a fire, if it still burns: a window may have hidden it
    void OnCreate() override;
    void OnFrame() override;

private:
    Routine End();
    void Explain();
    void WarnOfFire();
    const char* FindFire(EntityManager& entities);
    void ShowHits();

    Ref<PlayerActorTracker> playerActorTracker_;
    Ref<PlayerSession> playerSession_;
    Ref<ISceneService> sceneService_;
    ui::HurtFlash hurt_;
    ui::HitMarks hits_;
    bool hasEnded_ = false;
    const char* fireWarning_ = nullptr;  // null: nothing burns
    Entity drivenCar_;                   // the last one; null: none since the scene began
    std::optional<Query<On<CarFuseComponent, LocalToWorld>>> fuses_;
};

// The health of the player's band, and a message when one of them falls.
class BandPresenter : public Component {
public:
    Ref<SceneObject> row;
    Ref<UIManagerCity> screen;
    bool showsHealth = true;  // false: nobody can lose any

    void Construct(PlayerSession& playerSession);
    void OnFrame() override;

private:
    struct Member {
        std::string Name;
        Ref<ui::Image> Health;  // none: nobody has seen him yet
        bool HasFallen = false;
    };
    void Watch(Member& member, const CharacterSessionData& character);
    void TellWhoHasNoSeat();

    Ref<PlayerSession> playerSession_;
    Ref<CarSlots> fullCar_;        // for which that was said
    std::vector<Member> members_;  // in the order of the session, without the player
};

// Counts the police who are still after the player, and points at the nearest: the officers of a PoliceSquad, or the cars of a
// ChaserController that has an end. Once there are none, the player has won.
class PoliceSquadPresenter : public Component {
public:
    Ref<ui::Panel> count, victory;
    Ref<ui::Label> standing, away, howWon;
    Ref<ui::Image> where;
    Ref<ui::Button> menu, stay, again;
    Ref<UIManagerCity> screen;
    Ref<PlayerEnterCarStatePresenter> cars;

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;

private:
    bool HasCome() const;
    bool AreComing() const;
    int Left() const;
    void PointAtNearest();
    void Advise();
    void TellWhatBringsThem();
    void TellThatTheyHaveFoundPlayer();
    std::string GotAwayFrom(int count) const;  // of those who were after the player
    void CountShakenOff();
    void ExplainDeath();
    const SceneObject* Nearest(const SceneObject& player) const;  // of the police; null: there is none
    bool IsPoliceCarWithin(float metres) const;
    bool StandsAtPoliceCar() const;
    Routine Win();
    void PlayOn();
    void Show(bool isShown);

    Ref<PoliceSquad> squad_;
    Ref<ChaserController> chase_;
    Ref<PlayerLifePresenter> player_;
    Ref<PlayerActorTracker> tracker_;
    bool wereComing_ = false;  // in the last frame
    Chance chances_{};         // of the player, when the police came
    bool isWarned_ = false, isAdvised_ = false, hasWon_ = false, hasLost_ = false;
    double foundAt_ = std::numeric_limits<double>::lowest();  // when an officer last found the player again
    int shakenOff_ = 0;                                       // officers or cars, as far as the screen has said
    int toldShakenOff_ = 0;                                   // that the last note of them counts
    float otherTimeScale_ = 0;                                // than the one in force
};

// All of it. Its screen makes the parts.
class UIManagerCity : public Component {
public:
    Ref<ui::Canvas> canvas;  // the frame rate has its own
    Ref<PlayerEnterCarStatePresenter> playerStatePresenter;
    Ref<PlayerWeaponPresenter> playerWeaponPresenter;
    Ref<ResetManager> resetManager;
    Ref<FPSDisplay> fpsDisplay;  // switched off
    Ref<ui::Panel> keys, menu;
    Ref<ui::ToastColumn> news;
    Ref<SceneObject> weaponHint;
    std::vector<Ref<SceneObject>> keyNames;  // on the buttons that keys press, too

    // Names the keys that do something there, or has a button for the menu.
    void Construct(IInputSettings& inputSettings, GeneralSettingData* settings);
    static constexpr float ToRead = 8;  // seconds, in the middle of a fight
    void Tell(std::string text, std::string icon = "info", float seconds = ToRead) const;
    bool Tells(std::string_view text) const { return FindToast(text) != nullptr; }
    bool TakeBack(std::string_view text) const;  // what is true no more; false: it had gone already

private:
    ui::Toast* FindToast(std::string_view text) const;  // null: it has gone
};

}  // namespace city
