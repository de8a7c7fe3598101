#pragma once

#include "city/start/LoadSceneDataConfig.h"
#include "city/start/PlayerMenuSettings.h"
#include "engine/ui/Blocks.h"

#include <map>

// The small views of the start menu. They show what the controller gives them, and raise events only for what the player does.
namespace city {

// The list of scenes, in groups. Each has a line of description.
class MainMenuSceneSelectionView : public Component {
public:
    Event<int> OnSelectedSceneChanged;  // a place in the full list
    Event<> OnRowClicked;               // also on the chosen one

    static MainMenuSceneSelectionView& AddTo(const ui::Box& parent);
    // Entries without a scene are left out. Gives the chosen place: `index` when that is listed, or else the first one that is.
    int Initialize(std::span<const Ref<LoadSceneDataConfig>> entries, int index);
    void Select(int index);
    void OnFrame() override;

private:
    void Mark(int index);

    Ref<SceneObject> list_;
    std::map<int, Ref<ui::Button>> rows_;  // by place in the full list
};

// A tab for each settings asset of an entry. Those with saved edits carry a mark.
class MainMenuToolbarView : public Component {
public:
    Event<int> OnToolbarButtonClicked;  // a place in the entry's dictionary

    static MainMenuToolbarView& AddTo(const ui::Box& parent);
    // Gives the chosen place: `index` when that has a tab, or else the first one that has.
    int InitToolbarButtons(const LoadSceneDataConfig* entry, bool isMobile, int index);
    void ShowState(const PlayerMenuSettings& settings);

private:
    struct ToolbarButton {
        int Index;
        std::string ConfigName;
        Ref<ui::Button> Button;
        Ref<SceneObject> Indicator;
    };

    void AddButton(int index, std::string text, const SettingsAsset& config);

    std::vector<ToolbarButton> toolbarButtons_;
};

class MainMenuBottomView : public Component {
public:
    Event<> OnQuitClicked, OnLoadSceneButtonClicked;

    static MainMenuBottomView& AddTo(const ui::Box& page);
    void SwitchLoadState(bool isActive) { loadSceneButton_->interactable = isActive; }
    void FocusLoad() const { loadSceneButton_->Focus(); }

private:
    Ref<ui::Button> loadSceneButton_;
};

}  // namespace city
