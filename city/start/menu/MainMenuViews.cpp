#include "city/start/menu/MainMenuViews.h"

#include "engine/base/InWords.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/OnScreen.h"

namespace city {

COMPONENT(MainMenuSceneSelectionView) {}
COMPONENT(MainMenuToolbarView) {}
COMPONENT(MainMenuBottomView) {}

MainMenuSceneSelectionView& MainMenuSceneSelectionView::AddTo(const ui::Box& parent) {
    const ui::Box list = parent.List("There is no scene.");
    auto& view = list.Object().Add<MainMenuSceneSelectionView>();
    view.list_ = list;
    return view;
}

int MainMenuSceneSelectionView::Initialize(std::span<const Ref<LoadSceneDataConfig>> entries, int index) {
    const ui::Box list(*list_);
    std::string group;
    for (int i = 0; i < std::ssize(entries); ++i) {
        if (!entries[i] || entries[i]->sceneName.empty()) continue;
        const LoadSceneDataConfig& entry = *entries[i];
        if (entry.group != group) list.Heading(group = entry.group);
        const ui::Box row = list.ListRow(entry.title.empty() ? InWords(entry.sceneName) : entry.title, entry.description);
        ui::Button& button = row.Get<ui::Button>();
        button.Clicked.Add(this, [this, i, &button] {
            if (!button.isChosen) Select(i);
            OnRowClicked();
        });
        rows_.emplace(i, button);
    }
    if (rows_.empty()) return 0;
    if (!rows_.contains(index)) index = rows_.begin()->first;
    Mark(index);
    ui::ScrollIntoView(rows_.at(index)->Owner());
    return index;
}

void MainMenuSceneSelectionView::Select(int index) {
    Mark(index);
    OnSelectedSceneChanged(index);
}

// Whoever goes through the list with a pad sees what each entry has.
void MainMenuSceneSelectionView::OnFrame() {
    if (!Input::Current().IsPadInHand()) return;
    const auto focused = std::ranges::find_if(rows_, [](const auto& row) { return row.second->HasFocus(); });
    if (focused != rows_.end() && !focused->second->isChosen) Select(focused->first);
}

void MainMenuSceneSelectionView::Mark(int index) {
    for (const auto& [place, row] : rows_) row->isChosen = row->isEntry = place == index;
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
    view.loadSceneButton_ = page.MainButton("Load");
    view.loadSceneButton_->Clicked.Add(&view, [&view] { view.OnLoadSceneButtonClicked(); });
    return view;
}

}  // namespace city
