#include "game/character/StateBehaviour.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/FieldEditing.h"
#include "engine/scene/PathInScene.h"

namespace game {

RECORD(StatePreset) {
    field("State", &StatePreset::State);
    field("Fields", &StatePreset::Fields).Help("The values of its fields meanwhile, by name");
}
COMPONENT(StateBehaviour) { field("states", &StateBehaviour::states); }

void StateBehaviour::SetState(SceneObject& object, std::string_view state, bool holds) {
    for (StateBehaviour* each : object.GetAllInChildren<StateBehaviour>(/*includeInactive=*/true)) each->Apply(state, holds);
}

void StateBehaviour::Apply(std::string_view state, bool holds) {
    const auto isMeant = [&](const StatePreset& preset) { return preset.State == state; };
    if (std::ranges::none_of(states, isMeant)) return;
    std::erase(holding_, state);
    if (holds) holding_.emplace_back(state);

    const auto set = [&](const Field& field, const std::string& text) {
        FieldEditing::Parse(*field.Type, field.In(this), text, std::string(field.Name));
    };
    for (const auto& [name, text] : std::exchange(usual_, {})) set(*Type().FindField(name), text);
    for (const StatePreset& preset : states) {
        if (std::ranges::find(holding_, preset.State) == holding_.end()) continue;
        for (const auto& [name, text] : preset.Fields) {
            const Field* field = Type().FindField(name);
            if (!field) {
                Log::Warning("{}: there is no field \"{}\" for the state {}", PathInScene(Owner()), name, preset.State);
                continue;
            }
            if (!usual_.Contains(name)) usual_[name] = FieldEditing::TextOf(*field->Type, field->In(this));
            set(*field, text);
        }
    }
}

}  // namespace game
