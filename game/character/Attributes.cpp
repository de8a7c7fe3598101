#include "game/character/Attributes.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

RECORD(Attribute) {
    field("Name", &Attribute::Name);
    field("Min", &Attribute::Min);
    field("Max", &Attribute::Max);
    field("Start", &Attribute::Start).Help("What it begins with, and returns to at a respawn");
    field("AutoUpdate", &Attribute::AutoUpdate).Help("How it changes by itself");
    field("AutoUpdateDelay", &Attribute::AutoUpdateDelay).Range(0, 3600).Unit("s").Help("Since it was last set");
    field("AutoUpdateInterval", &Attribute::AutoUpdateInterval).Range(0.01, 3600).Unit("s");
    field("AutoUpdateAmount", &Attribute::AutoUpdateAmount).Range(0, 1e6).Help("In each interval");
}
COMPONENT(AttributeManager) { field("attributes", &AttributeManager::attributes); }

void Attribute::SetValue(float value) {
    value_ = std::max(Min, std::min(value, Max));
    if (AutoUpdate != AttributeChange::None) secondsLeft_ = AutoUpdateDelay;
}

void Attribute::Advance(float seconds) {
    if (!secondsLeft_) return;
    const float bound = AutoUpdate == AttributeChange::Increase ? Max : Min;
    for (*secondsLeft_ -= seconds; *secondsLeft_ <= 0 && Value() != bound;
         *secondsLeft_ += std::max(AutoUpdateInterval, 0.01f)) {
        const float amount = AutoUpdate == AttributeChange::Increase ? AutoUpdateAmount : -AutoUpdateAmount;
        value_ = std::max(Min, std::min(Value() + amount, Max));
    }
    if (Value() == bound) secondsLeft_.reset();
}

Attribute* AttributeManager::Find(std::string_view name) {
    const auto found = std::ranges::find(attributes, name, &Attribute::Name);
    return name.empty() || found == attributes.end() ? nullptr : &*found;
}

void AttributeManager::OnFrame() {
    for (Attribute& attribute : attributes) attribute.Advance(GetStage().Time.Now().Delta);
}

}  // namespace game
