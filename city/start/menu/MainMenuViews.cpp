#include "city/start/menu/MainMenuViews.h"

#include "engine/base/InWords.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(MainMenuSceneSelectionView) {}
COMPONENT(MainMenuToolbarView) {}
COMPONENT(MainMenuBottomView) {}

MainMenuSceneSelectionView& MainMenuSceneSelectionView::AddTo(const ui::Box& parent) {
    const ui::Box column = parent.Column();
    auto& view = column.Object().Add<MainMenuSceneSelectionView>();
    view.dropdown_ = column.FormRow("Scene").Dropdown({});
    view.description_ = column.Note({});
    return view;
}

int MainMenuSceneSelectionView::Initialize(std::span<const Ref<LoadSceneDataConfig>> entries, int index) {
    std::vector<std::string> names;
    int chosen = 0;
    for (int i = 0; i < std::ssize(entries); ++i) {
        if (!entries[i] || entries[i]->sceneName.empty()) continue;
        if (i == index) chosen = static_cast<int>(names.size());
        names.push_back(entries[i]->title.empty() ? InWords(entries[i]->sceneName) : entries[i]->title);
        options_.push_back({i, entries[i]->description});
    }
    if (options_.empty()) return 0;
    dropdown_->SetOptions(std::move(names));
    dropdown_->SetValue(chosen);
    description_->text = options_[chosen].Description;
    dropdown_->Changed.Add(this, [this](int option) {
        description_->text = options_.at(option).Description;
        OnSelectedSceneChanged(options_[option].Index);
    });
    return options_[chosen].Index;
}

MainMenuToolbarView& MainMenuToolbarView::AddTo(const ui::Box& parent) {
    return parent.Row().Object().Add<MainMenuToolbarView>();
}

int MainMenuToolbarView::InitToolbarButtons(const LoadSceneDataConfig* entry, bool isMobile, int index) {
    for (const ToolbarButton& tab : std::exchange(toolbarButtons_, {})) DestroyNow(&tab.Button->Owner());
    if (!entry) return 0;
    const std::vector<std::string> texts = entry->configDataDictionary.Keys();
    for (int i = 0; i < std::ssize(texts); ++i) {
        if (const SettingsAsset* config = entry->TryToGetConfig(i, isMobile)) AddButton(i, texts[i], *config);
    }
    if (entry->TryToGetConfig(index, isMobile)) return index;
    return toolbarButtons_.empty() ? 0 : toolbarButtons_.front().Index;
}

void MainMenuToolbarView::AddButton(int index, std::string text, const SettingsAsset& config) {
    const ui::Box tab = ui::Box(Owner()).Tab(text);
    SceneObject& indicator = tab.Icon("edit", ui::Tone::Blue).Owner();
    indicator.SetName(text + " is edited");
    ui::Button& button = tab.Get<ui::Button>();
    button.Clicked.Add(this, [this, index, &button] {
        if (!button.isChosen) OnToolbarButtonClicked(index);
    });
    toolbarButtons_.push_back({index, config.Path(), button, indicator});
}

void MainMenuToolbarView::ShowState(const PlayerMenuSettings& settings) {
    for (const ToolbarButton& tab : toolbarButtons_) {
        tab.Button->isChosen = tab.Index == settings.SelectedToolbarIndex;
        tab.Indicator->SetActive(settings.HasConfig(tab.ConfigName));
    }
}

MainMenuBottomView& MainMenuBottomView::AddTo(const ui::Box& page) {
    auto& view = page.Object().Add<MainMenuBottomView>();
    page.BackButton("Quit").Clicked.Add(&view, [&view] { view.OnQuitClicked(); });
    view.resetButton_ = page.FooterButton("Reset");
    view.resetButton_->Clicked.Add(&view, [&view] { view.OnResetClicked(); });
    view.loadSceneButton_ = page.MainButton("Load");
    view.loadSceneButton_->Clicked.Add(&view, [&view] { view.OnLoadSceneButtonClicked(); });
    return view;
}

}  // namespace city
