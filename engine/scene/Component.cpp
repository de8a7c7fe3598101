#include "engine/scene/Component.h"

#include "engine/scene/StageInside.h"

namespace engine {

Stage& Component::GetStage() const {
    CheckPeer();
    return Stage::Current();
}

const std::string& Component::Name() const { return owner_->Name(); }

bool Component::IsActiveAndEnabled() const { return enabled_ && !dying_ && owner_->activeInHierarchy_; }

void Component::SetEnabled(bool enabled) {
    if (enabled_ == enabled) return;
    enabled_ = enabled;
    OnActivityChanged();  // also where nobody watches the object: what was never on is not watched yet
    Stage::Inside& stage = *GetStage().inside_;
    if (stage.Mode == StageMode::Playing) stage.Settle(*this);
}

}  // namespace engine
