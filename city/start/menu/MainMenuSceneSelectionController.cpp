#include "city/start/MainMenuSceneSelectionController.h"

#include "city/start/menu/FieldTexts.h"
#include "city/start/menu/FriendsView.h"
#include "city/start/menu/MainMenuConfigView.h"
#include "city/start/menu/MainMenuViews.h"
#include "city/start/menu/PersonalSettings.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/ui/PictureControls.h"

namespace city {

COMPONENT(MainMenuSceneSelectionController) {
    using T = MainMenuSceneSelectionController;
    field("forceMobileConfigs", &T::forceMobileConfigs).Help("Shows the second list, and injects the settings for phones");
    field("loadSceneDataConfigs", &T::loadSceneDataConfigs);
    field("loadSceneDataConfigsMobile", &T::loadSceneDataConfigsMobile);
}

SCREEN(MainMenuSceneSelectionController) {
    const ui::Box page = screen.Page("A living city", {.IsFull = true});
    ui::PictureControls::AddTo(page.Header());
    const ui::Box columns = page.Columns().Tall();
    self.mainMenuSceneSelectionView = MainMenuSceneSelectionView::AddTo(columns);
    const ui::Box settings =
        columns.Column().Wide(1.5f).Tall();  // as much as the widest tab needs, so that none moves the list
    self.friendsView = FriendsView::AddTo(settings);
    self.mainMenuToolbarView = MainMenuToolbarView::AddTo(settings);
    self.mainMenuConfigView = MainMenuConfigView::AddTo(settings);
    self.mainMenuBottomView = MainMenuBottomView::AddTo(page);

    self.page = page.Panel();

    const ui::Box dialog = screen.Dialog("Leave the game?");
    self.stay = dialog.BackButton("Stay");
    self.leave = dialog.MainButton("Leave");
    self.question = dialog.Panel();
}

void MainMenuSceneSelectionController::OnCreate() {
    *StartFromMenu = true;
    *HasTouchScreen = IsMobile();
    Friends::Leave();  // whoever is back in the menu
    Friends::TellWhatIsPlayed("");
    settings_ = PlayerMenuSettings::LoadPrefs();
    LoadAll();
    SelectScene(mainMenuSceneSelectionView->Initialize(LoadSceneDataConfigs(), settings_.SelectedSceneIndex));

    mainMenuSceneSelectionView->OnSelectedSceneChanged.Add(this, [this](int index) { SelectScene(index); });
    mainMenuToolbarView->OnToolbarButtonClicked.Add(this, [this](int index) { SelectTab(index); });
    mainMenuConfigView->OnConfigChanged.Add(this, [this](const ParamData& edit) {
        settings_.SaveData(edit);
        SaveAndShow();
    });
    mainMenuBottomView->OnQuitClicked.Add(this, [this] { question->Show(); });
    stay->Clicked.Add(this, [this] { question->Hide(); });
    leave->Clicked.Add(this, [this] {
        question->Hide();  // there may be another one
        Application::Current().AskToQuit();
    });
    mainMenuConfigView->OnResetClicked.Add(this, [this] { Reset(); });
    const auto enter = [this] { friendsView->Enter([this] { OnSceneLoad(*SelectedEntry()); }); };
    mainMenuBottomView->OnLoadSceneButtonClicked.Add(this, enter);
    mainMenuSceneSelectionView->OnRowClicked.Add(
        this, [this, enter] { Input::Current().IsPadInHand() ? enter() : mainMenuBottomView->FocusLoad(); });
    friendsView->OnLineEntered.Add(this, enter);
    friendsView->OnOtherGame.Add(
        this, [this](const std::string& scene, const std::string& news) { SelectGameOfFriend(scene, news); });
}

void MainMenuSceneSelectionController::OnFrame() {
    if (!Input::Current().WasPressed(Key::Escape) || ui::Control::TookEscape()) return;
    const auto isOther = [this](const ui::Panel* panel) { return panel->isModal && panel != page && panel != question; };
    if (!std::ranges::any_of(GetStage().FindAll<ui::Panel>(), isOther)) question->SetShown(!question->IsShown());
}

// Every entry gets its edits, since a door in one scene may lead to another.
void MainMenuSceneSelectionController::LoadAll() {
    for (const Ref<LoadSceneDataConfig>& entry : LoadSceneDataConfigs()) {
        for (int tab = 0; entry && tab < entry->configDataDictionary.Count(); ++tab) {
            SettingsAsset* config = entry->TryToGetConfig(tab, IsMobile());
            if (auto* personal = dynamic_cast<PersonalSettings*>(config)) TakeUp(*personal);
            else if (config) ApplyEdits(*config, settings_, &ParamData::Value);
        }
    }
}

// They may have been changed in the middle of a game since.
void MainMenuSceneSelectionController::TakeUp(PersonalSettings& own) {
    own.Load();
    const PersonalSettings usual;
    for (const Field& field : own.Type().Fields())
        settings_.SaveData({own.Path(), std::string(field.Name), TextOf(field, usual), TextOf(field, own)});
}

void MainMenuSceneSelectionController::SelectScene(int index) {
    settings_.SelectedSceneIndex = index;
    mainMenuBottomView->SwitchLoadState(SelectedEntry() != nullptr);
    friendsView->ShowFor(SelectedEntry() ? SelectedEntry()->sceneName : "");
    SelectTab(mainMenuToolbarView->InitToolbarButtons(SelectedEntry(), IsMobile(), settings_.SelectedToolbarIndex));
}

void MainMenuSceneSelectionController::SelectGameOfFriend(const std::string& scene, const std::string& news) {
    const std::span<const Ref<LoadSceneDataConfig>> entries = LoadSceneDataConfigs();
    const auto found = std::ranges::find_if(entries, [&](const auto& entry) { return entry && entry->sceneName == scene; });
    if (found == entries.end()) return;
    mainMenuSceneSelectionView->Select(static_cast<int>(found - entries.begin()));
    friendsView->Tell(news);
}

void MainMenuSceneSelectionController::SelectTab(int index) {
    settings_.SelectedToolbarIndex = index;
    mainMenuConfigView->DrawConfig(SelectedConfig(), settings_);
    SaveAndShow();
}

void MainMenuSceneSelectionController::Reset() {
    SettingsAsset& config = *SelectedConfig();
    ApplyEdits(config, settings_, &ParamData::InitialValue);
    settings_.RemoveConfig(config.Path());
    SelectTab(settings_.SelectedToolbarIndex);
}

void MainMenuSceneSelectionController::SaveAndShow() {
    settings_.SavePrefs();
    mainMenuToolbarView->ShowState(settings_);
    mainMenuConfigView->SwitchResetState(SelectedConfig() && settings_.HasConfig(SelectedConfig()->Path()));
}

const LoadSceneDataConfig* MainMenuSceneSelectionController::SelectedEntry() const {
    const std::span<const Ref<LoadSceneDataConfig>> entries = LoadSceneDataConfigs();
    return settings_.SelectedSceneIndex < std::ssize(entries) ? entries[settings_.SelectedSceneIndex].Get() : nullptr;
}

SettingsAsset* MainMenuSceneSelectionController::SelectedConfig() const {
    const LoadSceneDataConfig* entry = SelectedEntry();
    return entry ? entry->TryToGetConfig(settings_.SelectedToolbarIndex, IsMobile()) : nullptr;
}

}  // namespace city
