#pragma once

#include "city/start/ConfigItems.h"
#include "city/start/PlayerMenuSettings.h"
#include "engine/scene/FieldJson.h"

namespace city {

// Writes the saved edits of an asset into it: their `Value`s, or for a reset their `InitialValue`s.
void ApplyEdits(SettingsAsset& config, const PlayerMenuSettings& saved, std::string ParamData::*which);

// The rows of one settings asset, which edit it in place, and below them the help of the row that the player is at.
class MainMenuConfigView : public Component {
public:
    Event<const ParamData&> OnConfigChanged;
    Event<> OnResetClicked;  // of these rows alone

    static MainMenuConfigView& AddTo(const ui::Box& parent);
    void DrawConfig(SettingsAsset* config, const PlayerMenuSettings& saved);  // no asset, no rows
    void SwitchResetState(bool isActive) { resetButton_->interactable = isActive; }
    void OnFrame() override;

private:
    struct Row {
        const Field* Edits;
        Ref<ConfigItemBase> Item;
        std::string InitialValue, Value;
    };

    ConfigItemBase& AddItem(const Field& field, std::string_view initialValue);
    void Edit(const Field& field, const Json& value);
    void ShowValue(const Row& row) const;
    std::string_view HelpAtHand() const;

    Ref<SceneObject> panel_;
    Ref<ui::Label> help_;
    Ref<ui::Button> resetButton_;
    Ref<SettingsAsset> config_;
    std::vector<Row> rows_;
};

}  // namespace city
